import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { MarkdownReader } from '@/notes/reader/MarkdownReader'
import '@/look/testing/mount'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it.each([
  { what: 'tasks', body: '- [ ] дело\n'.repeat(2500), each: 'li' },
  { what: 'links in one paragraph', body: '[[дело]], '.repeat(2500), each: 'button' },
])('thousands of $what come a few at a time, until all are there', ({ body, each }) => {
  const place = document.createElement('div')
  const root = createRoot(place)
  act(() => root.render(<MarkdownReader body={`${body}конец`} onWikiLink={() => {}} />))
  expect(place.querySelectorAll(each).length).toBeLessThan(500)
  for (let step = 0; step < 20; step++) act(() => void vi.runOnlyPendingTimers())
  expect(place.querySelectorAll(each)).toHaveLength(2500)
  expect(place.textContent).toMatch(/конец$/)
  act(() => root.unmount())
})
