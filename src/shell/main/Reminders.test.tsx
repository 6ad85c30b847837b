import { act } from 'react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { mount } from '@/look/testing/mount'
import { Reminders } from '@/shell/main/Reminders'

test('a newcomer’s phone shows how to begin before it asks for anything', async () => {
  vi.stubGlobal('innerWidth', 390)
  useSession.getState().setOnline('anna@kavinta.test/here')
  const setContacts = (...jids: string[]) =>
    act(async () => {
      useSession.setState({ contacts: jids.map((jid) => ({ jid, name: jid, kind: 'contact' }) as never) })
      await import('@/settings/readiness/StartupReadiness')
    })
  onTestFinished(mount(<Reminders />))
  onTestFinished(() => void vi.unstubAllGlobals())
  await setContacts('anna@kavinta.test')
  expect(document.body.textContent).toBe('')
  await setContacts('anna@kavinta.test', 'boris@kavinta.test')
  await vi.waitFor(() => expect(document.body.textContent).toContain('Подготовим'))
})
