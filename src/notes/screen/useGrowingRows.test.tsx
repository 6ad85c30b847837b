/*
 * Checks that useGrowingRows keeps its grown length when the notes are replaced under the same
 * subject, and starts over under another one. The fake observer reports nothing by itself; the
 * test calls nearEnd instead.
 */
import { act, useState } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { mount } from '@/look/testing/mount'
import { useGrowingRows } from '@/notes/screen/useGrowingRows'

afterEach(() => void vi.unstubAllGlobals())

it('a list that has grown stays so while its notes change, and begins anew with another search', () => {
  let nearEnd = () => {}
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      constructor(tell: (entries: { isIntersecting: boolean }[]) => void) {
        // The hook builds a new observer after growing, so nearEnd has to point to the latest
        // callback.
        nearEnd = () => tell([{ isIntersecting: true }])
      }
      observe() {}
      disconnect() {}
    },
  )
  let drawn = 0
  let change = (_subject: string) => {}
  function List() {
    const [shown, setShown] = useState({ subject: 'план', notes: Array.from({ length: 1000 }, (_, id) => id) })
    change = (subject) => setShown({ subject, notes: [...shown.notes] })
    const rows = useGrowingRows<number, HTMLDivElement>(shown.notes, shown.subject)
    drawn = rows.drawn.length
    return rows.more && <div ref={rows.end} />
  }
  const unmount = mount(<List />)
  const first = drawn
  // Goes from 50 rows to 100 of the 1000, so the end mark is still drawn.
  act(nearEnd)
  const grown = drawn
  expect(grown).toBeGreaterThan(first)
  act(() => change('план'))
  expect(drawn).toBe(grown)
  act(() => change('другое'))
  expect(drawn).toBe(first)
  unmount()
})
