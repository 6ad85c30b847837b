import { afterEach, expect, test, vi } from 'vitest'
import '@/calls/engine' // its files are here already: what counts is the order in which it begins
import { isInCall, takeCallMessage } from '@/calls/engineDoor'
import { proposal } from '@/calls/lifecycle/callMessages'
import { noteRecording } from '@/core/recordings'
import { useSession } from '@/core/session/sessionStore'
import { followTalks } from '@/shell/duties/followTalks'
import { xml } from '@/xmpp/client/createXmppClient'
import { setLocalJid } from '@/xmpp/client/sessionRuntime'
import { control } from '@/xmpp/ports'

const BORIS = 'boris@kavinta.test'

afterEach(() => {
  setLocalJid(null)
  useSession.getState().reset()
})

test('the first call since the start interrupts a recording as it begins to ring', async () => {
  control.isAuthenticated.connect(() => true)
  setLocalJid('anna@kavinta.test/here')
  useSession.getState().setOnline('anna@kavinta.test/here')
  useSession.getState().setContacts([{ jid: BORIS, name: 'Boris', subscription: 'both' }])
  followTalks()
  const interrupt = vi.fn()
  noteRecording(interrupt)
  takeCallMessage(xml('message', { from: `${BORIS}/a`, to: 'anna@kavinta.test/here' }, proposal('c1', ['audio'])))
  await vi.waitFor(() => expect(isInCall()).toBe(true))
  await vi.waitFor(() => expect(interrupt).toHaveBeenCalledOnce())
})
