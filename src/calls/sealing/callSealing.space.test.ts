import { afterEach, expect, test, vi } from 'vitest'
import { type CallDevice, arriving, jingleIq, twoCallDevices } from '@/calls/testing/callDevice'
import { NS } from '@/core/namespaces'
import { prepareTestDevices } from '@/crypto/testing/device'
import { withoutSendingChains } from '@/crypto/ratchet/withoutSendingChains'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

prepareTestDevices()
afterEach(() => void vi.useRealTimers())

test('a Jingle signal travels unreadable, is answered sealed, and counts once', async () => {
  const { here, there } = await twoCallDevices()
  const wire: Element[] = []
  there.client.iqCallee.set('urn:tremzor:call:encrypted:1', 'call', async ({ stanza }) => {
    wire.push(stanza)
    const request = await there.openCallIq(stanza)
    expect(there.isAuthenticatedCallIq(request)).toBe(true)
    expect(request.getChild('jingle', NS.JINGLE)!.getChild('content')!.attrs.name).toBe('0')
    const { id } = request.attrs
    const sealed = await there.sealCallReply(request, jingleIq(here.jid, 'session-initiate', 'result', id))
    there.deferCallReply(request, Promise.resolve(sealed.getChild('call')!))
    return there.callReplyFor(request)
  })
  const reply = await here.sendSealedCallIq(jingleIq(there.jid))
  expect(here.isAuthenticatedCallIq(reply)).toBe(true)
  expect(reply.getChild('jingle', NS.JINGLE)!.attrs.sid).toBe('call1')
  expect(wire[0]!.toString()).not.toMatch(/jingle|session-initiate|content/)
  await expect(there.openCallIq(wire[0]!)).rejects.toThrow('Call authentication failed') // its key is spent
})

test('a device that was refused neither rings nor changes a call', async () => {
  const { anna, here, there } = await twoCallDevices()
  const [device] = await there.listContactDevices(anna)
  there.setContactDeviceTrust(anna, device!.deviceId, 'untrusted')
  const sealed = arriving(await here.sealCallIq(jingleIq(there.jid)), here.jid)
  await expect(there.openCallIq(sealed)).rejects.toThrow('Call signal of a refused device')
})

const stranger = 'eve@elsewhere.test/a'
test.each<[string, (sealed: Element, here: CallDevice) => Element, string]>([
  ['another id', (sealed, { jid }) => arriving(sealed, jid, { id: 'j2' }), 'Encrypted call context does not match'],
  ['another type', (sealed, { jid }) => arriving(sealed, jid, { type: 'result' }), 'context does not match'],
  ['a sender of another server', (sealed) => arriving(sealed, stranger), 'Unknown encrypted call identity'],
  [
    'something beside it',
    (s, { jid }) => xml('iq', { ...s.attrs, from: jid }, ...s.children, xml('a')),
    'Unauthenticated call signal',
  ],
])('is refused with %s', async (_case, change, refusal) => {
  const { here, there } = await twoCallDevices()
  await expect(there.openCallIq(change(await here.sealCallIq(jingleIq(there.jid)), here))).rejects.toThrow(refusal)
})

test('nothing goes to another server, nor to a program without sealed calls; late signals are refused', async () => {
  const { here, there } = await twoCallDevices()
  await expect(here.sealCallIq(jingleIq(stranger))).rejects.toThrow('Не удалось проверить участника каюты')
  await expect(here.sealCallIq(jingleIq('nobody@kavinta.test/x'))).rejects.toThrow('обновите приложение')
  const sealed = await here.sealCallIq(jingleIq(there.jid))
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 301_000 })
  await expect(there.openCallIq(arriving(sealed, here.jid))).rejects.toMatchObject({
    contextCode: 'SIGNALING_CONTEXT_CLOCK_OUT_OF_RANGE',
  })
})

test('people in a cabin get each other’s keys from their devices, once the user confirmed them', async () => {
  const { here, there, anna, boris } = await twoCallDevices()
  const room = 'music-1@groups.kavinta.test'
  for (const { useSession, jid } of [here, there]) {
    const session = useSession.getState()
    session.setOnline(jid)
    const nick = jid === here.jid ? 'Аня' : 'Боря'
    session.setContacts([{ jid: room, name: 'Каюта', kind: 'group', mucJoined: true, mucNick: nick }])
    session.setMucOccupant(room, 'Аня', true, here.jid)
    session.setMucOccupant(room, 'Боря', true, there.jid)
  }
  let asked = 0
  for (const device of [here, there])
    device.client.iqCallee.get('urn:tremzor:cabin-voice-keys:1', 'keys', async ({ stanza }) => {
      asked++
      return (await device.answerCabinKeysRequest(stanza)) ?? xml('error', { type: 'cancel' }, xml('not-authorized'))
    })
  const seal = (id: string) => here.sealCallIq(jingleIq(`${room}/Боря`, 'session-initiate', 'set', id))
  await expect(seal('j0')).rejects.toThrow('Не удалось проверить участника каюты')
  here.saveRoomRecipients(anna, room, [boris])
  await expect(seal('j1')).rejects.toThrow('участник ещё не разрешил связь')
  there.saveRoomRecipients(boris, room, [anna])
  const sealed = [await seal('j2'), await seal('j3')]
  expect(asked).toBe(2) // the refused one, and one for both signals
  for (const iq of sealed) {
    expect(iq.toString().match(/<key /g)).toHaveLength(1)
    const opened = await there.openCallIq(arriving(iq, `${room}/Аня`, { id: 'of-the-room' }))
    expect(opened.getChild('jingle', NS.JINGLE)).toBeDefined()
  }
  // Keys out of a backup read on, but never send.
  const { changeKeys } = await import('@/crypto/keys/keyChanges')
  const { workerRequest } = await import('@/crypto/keys/workerClient')
  await changeKeys(boris, async () => {
    const snapshot = withoutSendingChains(await workerRequest({ op: 'dumpSnapshot' }))
    await workerRequest({ op: 'loadSnapshot', snapshot })
  })
  const answer = await there.sealCallIq(jingleIq(`${room}/Аня`, 'session-accept', 'set', 'j4'))
  expect(await here.openCallIq(arriving(answer, `${room}/Боря`, { id: 'of-the-room' }))).toBeDefined()
})
