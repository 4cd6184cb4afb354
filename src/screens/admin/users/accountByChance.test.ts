/*
 * Plays random sequences of edits, saves, lost answers, network changes and departures on the form
 * of one account, while a colleague renames it on the server. enter builds the form and its list,
 * and begin creates the account and hands playForm the moves to choose from. The functions shown,
 * stored and arrived give the account as the form, the device and the server have it. The variable
 * screen is replaced on each return, so the moves must read it afresh.
 */
import { nextTick, ref } from 'vue'
import { expect, it, vi } from 'vitest'
import { accountsOf } from '@server/accounts'
import { BUILTIN_POE_BUNDLE } from '@/services/poe/builtinBundle'
import { pause } from '@/testing/badDays'
import { enterScreen, playForm, seeds, type PlayedForm, type Stage } from '@/testing/byChance'

// Set before load imports the modules under test, so that one which reads it on import finds it.
vi.stubGlobal('POE_MAIN', BUILTIN_POE_BUNDLE)

const load = async () => ({
  ...(await import('@/db/operations')),
  ...(await import('@/frames/form/createForm')),
  ...(await import('@/frames/keepTyped')),
  ...(await import('@/sync/engine')),
  ...(await import('./userForm')),
  ...(await import('./userRecords')),
})
type AccountStage = Stage<Awaited<ReturnType<typeof load>>>

const [POE, OTHER_POE] = BUILTIN_POE_BUNDLE.poes
const placeOf = ({ admin_level_1, district, poe_code }: typeof POE & object) => ({
  province_code: admin_level_1,
  pheoc_code: admin_level_1,
  district_code: district,
  poe_code,
})

/** The form of an account and the list beneath it, as the screen has them. */
function enter({ page, network }: AccountStage) {
  // Online state is asked for at each call, so a move that changes the network takes effect
  // without a new screen.
  const records = page.createUserRecords({
    toast: () => {},
    isOnline: () => network.onLine,
    filter: () => ({}),
  })
  const form = page.createForm(page.emptyUserForm)
  const { values } = form
  const isOpen = ref(false)
  let opened = page.emptyUserForm()
  page.keepTyped(() => isOpen.value && `account ${values.key ?? 'new'}`, values, form.isChanged)

  async function open(): Promise<void> {
    await records.loadUsers()
    // Before the account is first saved there is no such row, and the form starts from undefined.
    const row = records.state.rows.find(({ username }) => username === 'grace')
    form.start(row && page.userFormOf(row, (code) => code))
    // Copied after the start and before any typing, since saveUser needs the state at opening
    // beside the present values.
    opened = page.plainCopy(values)
    isOpen.value = true
    await nextTick()
  }
  /** What is saved closes its form. */
  async function save(): Promise<boolean> {
    // Without a closing time the form stays open and keeps what was typed.
    const { closesAfterMs } = await records.saveUser(values, opened)
    if (!closesAfterMs) return false
    form.settle()
    isOpen.value = false
    return true
  }
  return { records, values, open, save }
}

async function begin(stage: AccountStage): Promise<PlayedForm> {
  const { page, network, loseAnswer, server, chance, pick } = stage
  const accounts = accountsOf(server.database)
  const held = () => [...accounts.all()].filter(({ username }) => username === 'grace')
  // The name that the server should hold. Only the colleague's move changes it after the start,
  // and no entry of the form touches it.
  let full_name = 'Grace Moyo'

  let screen = enterScreen(() => enter(stage))
  await screen.open()
  Object.assign(screen.values, { full_name, username: 'grace', password: 'grace-2026', phone: '+999 1' })
  Object.assign(screen.values.assignment, placeOf(POE!))
  // It arrives, and is told of only when it is sent again.
  loseAnswer()
  await screen.save()
  await screen.records.uploadAllPendingUsers()
  await screen.open()

  async function save(): Promise<void> {
    // Opened again from the stored row, so later moves edit what was really kept.
    if (await screen.save()) await screen.open()
  }
  async function comeBack(): Promise<void> {
    // The old list is stopped and its screen left before a new one is built, or two would work on
    // the same account.
    screen.records.stop()
    screen.leave()
    screen = enterScreen(() => enter(stage))
    await screen.open()
  }
  return {
    shown() {
      const { phone, email, role_key, is_active, assignment } = page.typedAccount(screen.values)
      return { phone, email, role_key, is_active, poe_code: assignment.poe_code }
    },
    entries: {
      'a phone': () => void (screen.values.phone = pick(['', '+999 1', '+999 2'])),
      'an email': () => void (screen.values.email = pick(['', 'grace@example.org'])),
      'a role': () => void (screen.values.role_key = pick(['SCREENER', 'POE_PRIMARY'])),
      'the switch': () => void (screen.values.is_active = chance() < 0.5),
      'a place': () => void Object.assign(screen.values.assignment, placeOf(pick([POE!, OTHER_POE!]))),
    },
    others: {
      saves: save,
      'saves without an answer'() {
        // Must come before the save whose answer is to be lost.
        loseAnswer()
        return save()
      },
      'leaves and comes back': comeBack,
      async 'leaves while saving'() {
        // Not awaited, so that the departure, up to two seconds later, can fall into the middle of
        // the save.
        void screen.save()
        await pause(chance() * 2000)
        await comeBack()
      },
      'has another network': () => void (network.onLine = chance() < 0.6),
      synchronises: () => void page.flushAll(),
      'a colleague changes the name'() {
        full_name = `Grace ${chance()}`
        // Writes straight to the server's database, so the device learns of the new name only
        // through its own requests.
        server.database.write(accounts.change({ ...held()[0]!, full_name }))
      },
    },
    async save() {
      // The network comes back first, because an earlier move may have left it off and nothing
      // would arrive.
      network.onLine = true
      await save()
      await pause(300_000)
      await page.flushAll()
    },
    stored: async () => (await page.dbGet('users_local', screen.values.key!)) ?? undefined,
    arrived() {
      // An array must match in length too, so a second account made by a repeated upload fails
      // here.
      expect(held()).toMatchObject([{ full_name }])
      // Empty text and null both mean no entry, and are made equal before the comparison.
      const [{ phone, email, ...there }] = held() as [ReturnType<typeof held>[number]]
      return { ...there, phone: phone || null, email: email || null }
    },
  }
}

it.each(seeds(4))(
  'keeps what was entered of an account, and what a colleague changed (seed %i)',
  (seed) => playForm(seed, { officer: 'national_admin', load, begin }),
  60_000,
)
