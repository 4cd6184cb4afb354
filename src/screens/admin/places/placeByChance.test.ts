import { nextTick, ref } from 'vue'
import { expect, it, vi } from 'vitest'
import { geographyOf } from '@server/domain/geography'
import { BUILTIN_POE_BUNDLE } from '@/services/poe/builtinBundle'
import { pause } from '@/testing/badDays'
import { enterScreen, playForm, seeds, type PlayedForm, type Stage } from '@/testing/byChance'
import type { ServerPoeRow } from './geoForms'

vi.stubGlobal('POE_MAIN', BUILTIN_POE_BUNDLE)

const load = async () => ({
  ...(await import('@/frames/form/createForm')),
  ...(await import('@/frames/keepTyped')),
  ...(await import('./geoAdmin')),
  ...(await import('./geoForms')),
})
type PlaceStage = Stage<Awaited<ReturnType<typeof load>>>

const [POE] = BUILTIN_POE_BUNDLE.poes

/** The form of a point of entry, as the screen has it. */
function enter({ page }: PlaceStage) {
  const admin = page.createGeoAdmin(() => {})
  const form = page.createForm(page.blankGeoForm)
  const { values } = form
  const isOpen = ref(false)
  let seen: ServerPoeRow
  page.keepTyped(() => isOpen.value && `poe ${seen.id}`, values, form.isChanged)

  async function open(): Promise<void> {
    seen = (await admin.rowToEdit(POE!))!
    form.start(page.poeFormOf(seen))
    isOpen.value = true
    await nextTick()
  }
  /** What is saved closes its form. */
  async function save(): Promise<boolean> {
    if (!(await admin.saveGeoEntity('poe', values, seen))) return false
    form.settle()
    isOpen.value = false
    return true
  }
  return { values, open, save }
}

async function begin(stage: PlaceStage): Promise<PlayedForm> {
  const { loseAnswer, server, chance, pick } = stage
  const { poes } = geographyOf(server.database)
  const held = () => [...poes.all()].find(({ poe_code }) => poe_code === POE!.poe_code)!
  let { poe_name } = held()
  let screen = enterScreen(() => enter(stage))
  await screen.open()

  let isUnheard = false
  async function save(): Promise<void> {
    if (!(await screen.save())) return
    isUnheard = false
    await screen.open()
  }
  async function comeBack(): Promise<void> {
    screen.leave()
    screen = enterScreen(() => enter(stage))
    await screen.open()
  }
  return {
    shown() {
      const { border_country, is_major_entry, critical_details } = screen.values
      return {
        border_country: border_country || null,
        is_major_entry,
        payload: { critical_details: critical_details || null },
      }
    },
    entries: {
      'a country': () => void (screen.values.border_country = pick(['', 'Dornesa'])),
      notes: () => void (screen.values.critical_details = pick(['', 'Closed at night'])),
      'a switch': () => void (screen.values.is_major_entry = chance() < 0.5),
    },
    others: {
      saves: save,
      async 'saves without an answer'() {
        loseAnswer()
        isUnheard = true
        await save()
      },
      // Whoever reads that a save has failed stays until it is done.
      'leaves and comes back': () => isUnheard || comeBack(),
      async 'leaves while saving'() {
        if (isUnheard) return
        void screen.save()
        await pause(chance() * 2000)
        await comeBack()
      },
      'a colleague changes the name'() {
        poe_name = `Gate ${chance()}`
        server.database.write(poes.change({ ...held(), poe_name }))
      },
    },
    save,
    arrived() {
      expect(held()).toMatchObject({ poe_name })
      return { ...held(), is_major_entry: Boolean(held().is_major_entry) }
    },
  }
}

it.each(seeds(4))(
  'keeps what was entered of a point of entry, and what a colleague changed (seed %i)',
  (seed) => playForm(seed, { officer: 'national_admin', load, begin }),
  60_000,
)
