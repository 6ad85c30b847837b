import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useOfflineIndicator } from '@/chat/list/useOfflineIndicator'
import type { ConnectionState } from '@/core/session/sessionState'
import '@/look/testing/mount'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('reports a lost connection only once it has lasted', () => {
  const root = createRoot(document.createElement('div'))
  let shown = false
  const Probe = ({ conn }: { conn: ConnectionState }) => {
    const due = useOfflineIndicator(conn)
    return <i ref={() => void (shown = due)} />
  }
  const after = (conn: ConnectionState, ms: number) => {
    act(() => root.render(<Probe conn={conn} />))
    act(() => void vi.advanceTimersByTime(ms))
    return shown
  }
  expect([after('connecting', 19_000), after('error', 1100)]).toEqual([false, true])
  expect(after('online', 0)).toBe(false)
  expect([after('reconnecting', 5000), after('connecting', 2900), after('connecting', 200)]).toEqual([
    false,
    false,
    true,
  ])
  expect([after('online', 0), after('reconnecting', 100)]).toEqual([false, false])
  act(() => root.unmount())
})
