import { expect, test } from 'vitest'
import type { ServiceArea } from '@/core/serviceTitles'
import { serviceGuideTexts } from '@/passport/header/guideTexts'

/** Where the controls of a service are written; "bay" has no screen. */
const sources: Partial<Record<ServiceArea, Record<string, string>>> = {
  shuttle: import.meta.glob(['/src/cabinui/**/*.tsx', '/src/callui/pickers/*.tsx'], {
    query: '?raw',
    import: 'default',
    eager: true,
  }),
  link: import.meta.glob('/src/link/**/*.tsx', { query: '?raw', import: 'default', eager: true }),
  zozazud: import.meta.glob('/src/notes/**/*.tsx', { query: '?raw', import: 'default', eager: true }),
  vpn: import.meta.glob('/src/passport/hub/*', { query: '?raw', import: 'default', eager: true }),
  partner: import.meta.glob('/src/passport/partner/*.tsx', { query: '?raw', import: 'default', eager: true }),
}
sources.shop = sources.sos = sources.vpn

const guides = Object.entries(serviceGuideTexts) as [ServiceArea, (typeof serviceGuideTexts)[ServiceArea]][]
const within = (text: string, least: number, most: number) => text.length >= least && text.length <= most

test('the guides are as long as a dialog has room for', () => {
  const counts = guides.map(([id, { sections }]) => [id, sections.map(({ entries }) => entries.length)])
  expect(Object.fromEntries(counts)).toEqual({
    shuttle: [5, 13],
    vpn: [4, 1],
    link: [5, 7],
    zozazud: [3, 3, 3],
    shop: [4, 3],
    sos: [3],
    bay: [5, 7],
    partner: [3, 5],
  })
  const entries = guides.flatMap(([, { sections }]) => sections.flatMap((section) => section.entries))
  expect(entries.filter(({ control }) => control)).toHaveLength(63)
  expect(entries.filter(({ text }) => !within(text, 85, 271)).map(({ text }) => `${text.length} ${text}`)).toEqual([])
  const summaries = guides.map(([, { summary }]) => summary)
  expect(summaries.filter((text) => !within(text, 90, 119)).map((text) => `${text.length} ${text}`)).toEqual([])
})

test.each(guides)('%s: each control that its guide names is on its screens', (id, { sections }) => {
  const screens = sources[id] && Object.values(sources[id]).join('\n')
  if (screens === undefined) return
  const named = sections.flatMap(({ entries }) => entries.flatMap(({ control }) => control ?? []))
  expect(named.filter((control) => !screens.includes(control))).toEqual([])
})
