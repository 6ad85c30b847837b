import { expect, test, vi } from 'vitest'
import { NS } from '@/core/namespaces'
import type { RecoveryReplacement } from '@/core/protocol/recoveryPayload'
import type { ChatMessage } from '@/core/session/chatMessage'
import { DEVICE_LIST_NODE, deviceListElement } from '@/crypto/manager/pepNodes'
import { openTestDevice, prepareTestDevices, type TestDevice, twoTestDevices } from '@/crypto/testing/device'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { AT_ONCE } from '@/xmpp/outbox/outboxItems'
import { makePeople } from '@/xmpp/testing/people'

prepareTestDevices()

const textsOf = ({ useSession }: TestDevice) =>
  Object.values(useSession.getState().messages).flatMap((list) => list.map(({ body }) => body))

/** Spoils the wrapped keys on the way, as a broken session does. */
function damaged(elements: Element[]): Element[] {
  for (const key of elements[0]!.getChild('header')!.getChildren('key'))
    key.children = [key.text().replace(/^(.{120})..../, '$1AAAA')]
  return elements
}

/** Anna, who knows Boris's device, has written to it. */
async function annaWrites() {
  const devices = await twoTestDevices()
  const { anna, boris, here, there } = devices
  for (const device of [here, there])
    device.client.on('stanza', (stanza) => {
      if (stanza.is('message')) void device.handleChatMessage(stanza)
    })
  there.useSession.getState().setContacts([{ jid: anna, name: 'Анна', subscription: 'both' }])
  const [device] = await here.listContactDevices(boris)
  here.setContactDeviceTrust(boris, device!.deviceId, 'verified', device!.fingerprint)
  await here.sends(boris, 'Первое')
  await vi.waitUntil(() => textsOf(there).includes('Первое'), 15_000)
  return devices
}

test('a text that did not open is asked for and takes the place of the failure', async () => {
  const { anna, boris, here, there } = await annaWrites()
  const second = {
    id: 'lost-1',
    from: anna,
    to: boris,
    body: 'Второе',
    ts: Date.now(),
    mine: true,
    receipt: 'sent' as const,
  }
  here.useSession.getState().addMessage(second)
  const elements = damaged(await here.seals(boris, second.body))
  await here.client.send(xml('message', { to: boris, type: 'chat', id: second.id }, ...elements))
  await vi.waitUntil(() => textsOf(there).some((text) => text.startsWith('🔒')), 15_000)
  await vi.waitUntil(() => textsOf(there).includes('Второе'), 15_000)
  expect(textsOf(there)).toEqual(['Первое', 'Второе'])
  const ids = [...here.messages, ...there.messages].map(({ attrs }) => attrs.id?.split('-')[0])
  expect(ids).toEqual(expect.arrayContaining(['omrec', 'omrep']))
})

test('an edit and a deletion that did not open are made once more', async () => {
  const { anna, boris, here, there } = await annaWrites()
  const said = { from: anna, to: boris, ts: Date.now() }
  const edit = { kind: 'edit', targetId: 'm1', body: 'Новые слова' } as const
  const changes = { ed1: edit, rt2: { kind: 'retract', targetId: 'm2' } } as const
  for (const [id, change] of Object.entries(changes)) {
    const text = { ...said, id: change.targetId, body: 'Старые слова' }
    here.useSession.getState().addMessage({ ...text, mine: true, receipt: 'sent' })
    there.useSession.getState().addMessage({ ...text, mine: false, authenticatedSender: anna })
    here.applyOwnChange({ id, to: boris, body: '', change, ts: said.ts, state: AT_ONCE, attempts: 0 })
    there.useSession.getState().addMessage({ ...said, id, body: '🔒', mine: false, omemoError: true })
    expect(await there.requestMessageRecovery(anna, id)).toBe(true)
  }
  const expected = ['Первое', 'Новые слова', 'Сообщение удалено'].join()
  await vi.waitUntil(() => textsOf(there).join() === expected, 15_000)
})

test('a device gets no text again that was written while its owner had it off his list', async () => {
  const { anna, boris, here } = await twoTestDevices()
  const [device] = await here.listContactDevices(boris)
  const id = device!.deviceId
  here.setContactDeviceTrust(boris, id, 'verified', device!.fingerprint)
  const text = { from: anna, to: boris, body: 'Текст', mine: true }
  const write = (name: string, more: Partial<ChatMessage> = {}) =>
    here.useSession.getState().addMessage({ ...text, id: name, ts: Date.now(), ...more })
  const push = (ids: readonly number[]) => {
    const items = xml('items', { node: DEVICE_LIST_NODE }, xml('item', {}, deviceListElement(ids)))
    here.handlePubsubEvent(xml('message', { from: boris }, xml('event', { xmlns: `${NS.PUBSUB}#event` }, items)))
  }
  here.useSession.getState().setContacts([{ jid: boris, name: 'Борис', subscription: 'both' }])
  write('before', { ts: Date.now() - 60_000 })
  write('edited', { ts: Date.now() - 60_000 })
  push([1])
  const change = { kind: 'edit', targetId: 'edited', body: 'Новый код' } as const
  here.applyOwnChange({ id: 'ed1', to: boris, body: '', change, ts: Date.now(), state: AT_ONCE, attempts: 0 })
  write('meanwhile')
  push([id])
  write('after', { ts: Date.now() + 1000 })
  write('phone', { ts: Date.now() + 1000, readers: [1] })
  const isAnswered = (messageId: string) => here.handleRecoveryRequest(boris, { type: 'request', messageId }, id)
  expect(await isAnswered('before')).toBe(true)
  expect(await isAnswered('meanwhile')).toBe(false)
  expect(await isAnswered('ed1')).toBe(false)
  expect(await isAnswered('after')).toBe(true)
  expect(await isAnswered('phone')).toBe(false)

  // The first answer may have gone to lost keys: the next one takes its 15 s.
  const again = isAnswered('before')
  expect(await isAnswered('before')).toBe(false)
  expect(await again).toBe(true)
})

test('a request that came while a backup was being restored is made once the keys are there', async () => {
  const { anna, boris, there } = await twoTestDevices()
  const locked = { id: 'lost-3', from: anna, to: boris, body: '🔒', ts: Date.now(), mine: false, omemoError: true }
  there.useSession.getState().addMessage(locked)
  there.omemo.ready = false
  expect(await there.requestMessageRecovery(anna, locked.id)).toBe(false)
  there.omemo.ready = true
  expect(await there.requestMessageRecovery(anna, locked.id)).toBe(true)
})

test('a repeated request that fails leaves the first one as it was', async () => {
  const { anna, boris, there } = await twoTestDevices()
  const requestedAt = Date.now() - 24 * 3_600_000
  const recoveryRequest = { requestedAt, expiresAt: requestedAt + 7 * 24 * 3_600_000, state: 'waiting' as const }
  const lost = { id: 'lost-4', from: anna, to: boris, body: '🔒', ts: requestedAt, mine: false, omemoError: true }
  there.useSession.getState().addMessage({ ...lost, recoveryRequest })
  const first = { peer: anna, messageId: lost.id, requestedAt, expiresAt: recoveryRequest.expiresAt }
  expect(there.storeAuthorization(boris, first)).toBe(true)
  const writes = vi.spyOn(there.client, 'send').mockRejectedValue(new Error('line broke'))
  expect(await there.requestMessageRecovery(anna, lost.id)).toBe(false)
  expect(writes).toHaveBeenCalled()
  expect(there.findAuthorization(boris, anna, lost.id)).toMatchObject(first)
  expect(Object.values(there.useSession.getState().messages).flat()).toMatchObject([{ recoveryRequest }])
  writes.mockRestore()
})

test('after a reload only the answer that was accepted before is accepted again', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const there = await openTestDevice(boris!)
  const answer: RecoveryReplacement = { type: 'replacement', messageId: 'lost-2', body: 'Текст' }
  expect(await there.acceptRecoveryReplacement(anna!.jid, answer)).toBe(false) // never asked for

  const now = Date.now()
  const said = { ts: now - 3_600_000, place: (now - 3_600_000) * 1024 }
  const request = { peer: anna!.jid, messageId: 'lost-2', requestedAt: now, expiresAt: now + 60_000, ...said }
  expect(there.storeAuthorization(boris!.jid, request)).toBe(true)
  const stranger = { id: 'm0', body: '', from: 'eve@kavinta.test' }
  expect(await there.acceptRecoveryReplacement(anna!.jid, { ...answer, reply: stranger })).toBe(false)
  expect(await there.acceptRecoveryReplacement(anna!.jid, answer)).toBe(true)
  expect(Object.values(there.useSession.getState().messages).flat()).toMatchObject([said]) // not as if just written

  const reloaded = await openTestDevice(boris!)
  const failed: ChatMessage = {
    id: 'lost-2',
    from: anna!.jid,
    to: boris!.jid,
    body: '🔒',
    ts: now,
    mine: false,
    omemoError: true,
  }
  reloaded.useSession.getState().addMessage(failed)
  expect(await reloaded.acceptRecoveryReplacement(anna!.jid, { ...answer, body: 'Другой' })).toBe(false)
  expect(await reloaded.acceptRecoveryReplacement(anna!.jid, answer)).toBe(true)
})
