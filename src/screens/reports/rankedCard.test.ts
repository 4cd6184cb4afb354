// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { createApp, h, nextTick, ref } from 'vue'
import RankedCard from './RankedCard.vue'

it('shows each row once when the order changes, also where two ports have one name', async () => {
  const rows = ref(['Post 9', 'Post 8', 'Halden 5', 'Sarrow 1'])
  const page = document.createElement('div')
  const rowOf = (text: string) => ({ label: text.split(' ')[0]!, value: text.split(' ')[1]!, pct: 0 })
  createApp(() => h(RankedCard, { title: 'Per-POE volume', rows: rows.value.map(rowOf) })).mount(page)
  rows.value = ['Sarrow 10', 'Post 9', 'Post 8', 'Halden 5']
  await nextTick()
  const shown = Array.from(page.querySelectorAll('.meter'), ({ textContent }) => textContent.trim())
  expect(shown).toEqual(rows.value)
})
