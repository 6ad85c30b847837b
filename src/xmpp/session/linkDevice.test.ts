import { afterEach, expect, test, vi } from 'vitest'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { setLastLogin, setXmpp } from '@/xmpp/client/sessionRuntime'
import { link } from '@/xmpp/ports'
import { startLinkDevice } from '@/xmpp/session/linkDevice'
import { type LiveSession, nextSessionGeneration } from '@/xmpp/session/liveSession'

const anna = 'anna@kavinta.test/phone'
const unplug: (() => void)[] = []
afterEach(() => {
  for (const undo of unplug.splice(0)) undo()
})

function startSession(): LiveSession {
  const client = {} as XmppClient
  setXmpp(client)
  setLastLogin({ user: 'anna', password: '', domain: 'kavinta.test', url: '' })
  return { generation: nextSessionGeneration(), client } as LiveSession
}

test('packets wait for the pairs, but not for a shell that never answers; others hear of the device with the roster', async () => {
  const announced = vi.fn(() => Promise.resolve())
  unplug.push(
    link.initializeEnrollment.connect(() => new Promise(() => {})),
    link.enrolledId.connect(() => '123456789'),
    link.announceCard.connect(announced),
  )
  const session = startSession()
  startLinkDevice(session, anna, Promise.resolve(true))
  expect(await session.linkDevice).toEqual({ fullJid: anna, deviceId: '123456789' })
  await vi.waitFor(() => expect(announced).toHaveBeenCalledWith(true))

  unplug.push(link.loadPairs.connect(() => Promise.reject(new Error('no storage'))))
  const broken = startSession()
  startLinkDevice(broken, anna, Promise.resolve(true))
  expect(await broken.linkDevice).toBeNull()
  expect(announced).toHaveBeenCalledOnce()
})
