import { NS } from '@/core/namespaces'
import { openTestDevice } from '@/crypto/testing/device'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { makePeople, type Person } from '@/xmpp/testing/people'

/** A test device with its own copy of the call encryption, which says that it understands encrypted calls. */
async function openCallDevice(person: Person) {
  const device = await openTestDevice(person)
  const { sealCallIq } = await import('@/calls/sealing/sealCallIq')
  const { openCallIq, isAuthenticatedCallIq } = await import('@/calls/sealing/openCallIq')
  const replies = await import('@/calls/sealing/sealedReplies')
  const { answerCabinKeysRequest } = await import('@/calls/sealing/cabinKeys')
  const { buildDiscoInfo } = await import('@/xmpp/session/discoIdentity')
  device.client.iqCallee.get(NS.DISCO_INFO, 'query', () => buildDiscoInfo())
  return { ...device, ...replies, sealCallIq, openCallIq, isAuthenticatedCallIq, answerCabinKeysRequest }
}

export type CallDevice = Awaited<ReturnType<typeof openCallDevice>>

export async function twoCallDevices() {
  const [anna, boris] = await makePeople('anna', 'boris')
  const [here, there] = [await openCallDevice(anna!), await openCallDevice(boris!)]
  await Promise.all([here.start(), there.start()])
  return { anna: anna!.jid, boris: boris!.jid, here, there }
}

export const jingleIq = (to: string, action = 'session-initiate', type = 'set', id = 'j1'): Element =>
  xml('iq', { type, to, id }, xml('jingle', { xmlns: NS.JINGLE, sid: 'call1', action }, xml('content', { name: '0' })))

/** The encrypted IQ as the server hands it over. */
export const arriving = (sealed: Element, from: string, change: Record<string, string> = {}): Element =>
  xml('iq', { ...sealed.attrs, from, ...change }, ...sealed.children)
