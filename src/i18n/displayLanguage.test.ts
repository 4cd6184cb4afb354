// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { watchEffect } from 'vue'

const settings = vi.hoisted(() => ({
  translationServer: '',
  translationKey: '',
  cloudTranslationAddress: '',
}))
vi.mock('@/core/deployment', () => ({ deployment: settings }))

/** What the service answers to each request, by target language. */
let answers: Record<string, unknown>
const requests = () =>
  vi
    .mocked(fetch)
    .mock.calls.filter(([, init]) => init?.method === 'POST')
    .map(([, init]) => JSON.parse(String(init!.body)))
const heard = (name: string) => {
  const listener = vi.fn()
  window.addEventListener(name, (event) => listener((event as CustomEvent).detail))
  return listener
}

/** A page that has just been opened. */
async function start(online = true) {
  vi.resetModules()
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(online)
  const page = await import('./displayLanguage')
  page.startTranslation()
  return page
}

beforeEach(() => {
  vi.useFakeTimers()
  localStorage.clear()
  Object.assign(settings, { translationServer: 'https://words.test', translationKey: '' })
  answers = {}
  vi.stubGlobal(
    'fetch',
    vi.fn(async (_: string, init: RequestInit) => {
      const answer = answers[JSON.parse(String(init.body ?? '{}')).target]
      return answer === undefined ? new Response(null, { status: 503 }) : Response.json(answer)
    }),
  )
})
afterEach(() => {
  vi.clearAllTimers()
  vi.useRealTimers()
})

describe('a phrase', () => {
  it('is read from the table of the chosen language, exactly as written', async () => {
    const { t, setLang, translationQueue } = await start()
    expect([
      t('Symptomatic'),
      t('Symptomatic', 'Sick'),
      t('Symptomatic', ''),
      t(null, 'None'),
      t(undefined),
    ]).toEqual(['Symptomatic', 'Sick', '', 'None', ''])
    setLang('fr')
    expect([t('Symptomatic', 'Sick'), t('PDF', 'File'), t('')]).toEqual(['Symptomatiques', 'PDF', ''])
    setLang('pt')
    expect(t('Disposition')).toBe('Decisão')
    expect(translationQueue.size).toBe(0)
    for (const unknown of ['PDF', 'low', 'constructor']) expect(t(unknown)).toBe(unknown)
    expect([...translationQueue.keys()]).toEqual(['pt::PDF', 'pt::low', 'pt::constructor'])
  })

  it('is translated online once it is missed, drawn again and known from then on', async () => {
    const { t, setLang, translationQueue } = await start()
    setLang('fr')
    const drawn: string[] = []
    watchEffect(() => drawn.push(t('Gate')), { flush: 'sync' })
    answers.fr = [{ translatedText: 'Porte' }]
    await vi.advanceTimersByTimeAsync(400)
    expect(drawn).toEqual(['Gate', 'Porte'])
    expect(translationQueue.size).toBe(0)

    const later = await start(false)
    expect(later.currentLang.value).toBe('fr')
    expect(later.t('Gate')).toBe('Porte')
  })

  it('keeps its values also when a translation lost their place', async () => {
    const { tWith, setLang } = await start()
    setLang('fr')
    answers.fr = [{ translatedText: 'Porte {gate} ouverte' }, { translatedText: 'Pont {pont} ouvert' }]
    const texts = () => [
      tWith('Gate {gate} open', { gate: 'A$&' }),
      tWith('Bridge {bridge} open', { bridge: 2 }),
    ]
    expect(texts()).toEqual(['Gate A$& open', 'Bridge 2 open'])
    await vi.advanceTimersByTimeAsync(400)
    expect(texts()).toEqual(['Porte A$& ouverte', 'Bridge 2 open'])
  })

  it('never leaves the device where no service is named', async () => {
    settings.translationServer = ''
    const { lookupOnlineTranslation } = await start()
    lookupOnlineTranslation('Gate', 'fr')
    await vi.advanceTimersByTimeAsync(200_000)
    expect(fetch).not.toHaveBeenCalled()
  })
})

it('tells the browser the language of the page, also after a restart', async () => {
  const { setLang } = await start()
  expect(document.documentElement.lang).toBe('en')
  setLang('fr')
  expect(document.documentElement.lang).toBe('fr')
  document.documentElement.lang = 'en'
  await start()
  expect(document.documentElement.lang).toBe('fr')
})

it('ignores languages that it does not offer', async () => {
  localStorage.setItem('sc_display_lang', 'zh')
  const { currentLang, setLang, lookupOnlineTranslation, translationQueue } = await start()
  const changed = heard('app:lang-changed')
  setLang('zh')
  setLang('en')
  expect(currentLang.value).toBe('en')
  expect(changed).not.toHaveBeenCalled()
  expect([lookupOnlineTranslation('Airline', 'zh'), lookupOnlineTranslation('Airline', 'es')]).toEqual([
    '航空公司',
    'Airline',
  ])
  expect(translationQueue.size).toBe(0)
})

describe('the waiting phrases', () => {
  it('go out in one request a language; what fails keeps the later ones waiting', async () => {
    const { lookupOnlineTranslation, translationQueue } = await start()
    for (const phrase of ['Gate', 'Bridge', 'Gate']) lookupOnlineTranslation(phrase, 'fr')
    lookupOnlineTranslation('Gate', 'pt')
    await vi.advanceTimersByTimeAsync(400)
    expect(requests()).toEqual([{ q: ['Gate', 'Bridge'], source: 'en', target: 'fr', format: 'text' }])

    // A failure is followed by a pause of a minute.
    answers = { fr: { translatedText: ['Porte', 'Pont'] }, pt: [{ translatedText: 'Porta' }] }
    lookupOnlineTranslation('Ferry', 'pt')
    await vi.advanceTimersByTimeAsync(30_000)
    expect(requests()).toHaveLength(1)
    await vi.advanceTimersByTimeAsync(30_000)
    expect(requests().map(({ target }) => target)).toEqual(['fr', 'fr', 'pt'])
    expect(lookupOnlineTranslation('Bridge', 'fr')).toBe('Pont')
    expect([...translationQueue.keys()]).toEqual(['pt::Ferry'])
    expect(JSON.parse(localStorage.getItem('qt_poe_t_queue')!)).toEqual([{ key: 'Ferry', lang: 'pt' }])
  })

  it('are sent with the key to the cloud service where a key is set', async () => {
    Object.assign(settings, { translationKey: 'a&b', cloudTranslationAddress: 'https://cloud.test' })
    const { lookupOnlineTranslation } = await start()
    answers.fr = { data: { translations: [{ translatedText: 'Porte' }] } }
    lookupOnlineTranslation('Gate', 'fr')
    await vi.advanceTimersByTimeAsync(400)
    expect(fetch).toHaveBeenCalledWith(
      'https://cloud.test/language/translate/v2?key=a%26b',
      expect.anything(),
    )
    expect(lookupOnlineTranslation('Gate', 'fr')).toBe('Porte')
  })

  it('are announced once while offline and go out when the network returns', async () => {
    const { lookupOnlineTranslation, translationQueue } = await start(false)
    const notice = heard('i18n:offline-notice')
    for (const phrase of ['Gate', 'Bridge', 'Ferry']) lookupOnlineTranslation(phrase, 'fr')
    await vi.advanceTimersByTimeAsync(1000)
    expect(notice).toHaveBeenCalledExactlyOnceWith({
      pending: 1,
      message: 'Some translations need internet — showing English until back online.',
    })
    expect(fetch).not.toHaveBeenCalled()

    answers.fr = [{ translatedText: 'Porte' }, { translatedText: 'Pont' }, { translatedText: 'Bac' }]
    window.dispatchEvent(new Event('online'))
    await vi.advanceTimersByTimeAsync(250)
    expect(translationQueue.size).toBe(0)
  })

  it('are read back without entries that nobody could translate', async () => {
    const stored = [{ key: 'Gate', lang: 'fr' }, { key: 'Gate', lang: 'es' }, { lang: 'fr' }, null]
    localStorage.setItem('qt_poe_t_queue', JSON.stringify(stored))
    const { translationQueue } = await start()
    expect([...translationQueue.keys()]).toEqual(['fr::Gate'])
  })
})
