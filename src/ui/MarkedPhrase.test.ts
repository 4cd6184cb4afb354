// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { createApp, h } from 'vue'
import { setLang, startTranslation } from '@/i18n/displayLanguage'
import MarkedPhrase from './MarkedPhrase.vue'

// The second translation has no `{login}` to put the bold part in, so the English phrase is
// expected instead.
it.each([
  ['Envoyé à {login}.', 'Envoyé à <b>jo</b>.'],
  ['Envoyé à {connexion}.', 'Sent to <b>jo</b>.'],
])('keeps what stands out when the translation reads "%s"', (translation, shown) => {
  const cached = { 'Sent to {login}.': { v: 1, t: translation, ts: 1, src: 'online' } }
  localStorage.setItem('qt_poe_t_cache_fr', JSON.stringify(cached))
  startTranslation()
  setLang('fr')
  const place = document.createElement('p')
  createApp(() => h(MarkedPhrase, { phrase: 'Sent to {login}.' }, { login: () => h('b', 'jo') })).mount(place)
  // Vue may leave comment nodes as anchors in the markup; they go before the comparison.
  expect(place.innerHTML.replace(/<!--.*?-->/g, '')).toBe(shown)
})
