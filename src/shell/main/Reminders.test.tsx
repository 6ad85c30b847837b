import { act } from 'react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { mount } from '@/look/testing/mount'
import { Reminders } from '@/shell/main/Reminders'

test.for(['android', 'win32'])('a list without anybody shows how to begin, and no reminder: %s', async (platform) => {
  vi.stubGlobal('tremzorchat', { platform })
  onTestFinished(() => void vi.unstubAllGlobals())
  await import('@/settings/readiness/StartupReadiness')
  useSession.getState().setOnline('anna@kavinta.test/here')
  const setContacts = (...jids: string[]) =>
    act(() => useSession.setState({ contacts: jids.map((jid) => ({ jid, name: jid, kind: 'contact' }) as never) }))
  setContacts('anna@kavinta.test', 'boris@kavinta.test')
  onTestFinished(mount(<Reminders />))
  await vi.waitFor(() => expect(document.body.textContent).toContain('Подготовим'))
  setContacts('anna@kavinta.test')
  expect(document.body.textContent).toBe('')
})
