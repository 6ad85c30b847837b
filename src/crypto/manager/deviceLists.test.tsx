import { expect, test, vi } from 'vitest'
import { MAX_PEER_DEVICES } from '@/core/incomingBounds'
import { NS } from '@/core/namespaces'
import { toastRoot } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { getVerifiedRecipientRoster, takeDeviceListPush } from '@/crypto/manager/deviceLists'
import { omemo } from '@/crypto/manager/managerState'
import { xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'

vi.mock('@/crypto/keys/workerOperations', () => ({ workerGetPinnedIdentities: () => Promise.resolve([]) }))

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'
const vera = 'vera@kavinta.test'

function itemsOf(ids: readonly number[]) {
  const list = xml('list', { xmlns: NS.OMEMO }, ...ids.map((id) => xml('device', { id: String(id) })))
  return xml('items', { node: `${NS.OMEMO}.devicelist` }, xml('item', {}, list))
}

const pushed = (from: string, ids: readonly number[]): readonly number[] =>
  takeDeviceListPush(xml('message', { from }, xml('event', { xmlns: `${NS.PUBSUB}#event` }, itemsOf(ids))))!.ids!

test('thousands of devices on a list push out none that are known', () => {
  Object.assign(omemo, { account: anna, deviceId: 1 })
  useSession.setState({ jid: anna, contacts: [{ jid: boris, name: 'Боря', subscription: 'both' }] })
  const strangers = Array.from({ length: 5000 }, (_, n) => n + 1000)
  for (const person of [anna, boris]) {
    pushed(person, [7, 8])
    const ids = pushed(person, [...strangers, 8, 7, 1])
    expect(ids).toHaveLength(MAX_PEER_DEVICES)
    expect(ids).toEqual(expect.arrayContaining(person === anna ? [1, 7, 8] : [7, 8]))
  }
})

test('a device that was taken off and came back while this one was switched off is told, once', () => {
  Object.assign(omemo, { account: vera, deviceId: 1 })
  const omemoDeviceTrust = { [`${vera}:7`]: 'untrusted', [`refused:${vera}:7`]: '3', [`off:${vera}:7`]: '2-0' }
  useSettings.getState().patch({ omemoDeviceTrust })
  pushed(vera, [1, 7])
  pushed(vera, [1, 7, 8])
  expect(toastRoot().textContent.match(/Открыто устройство, которое вы убрали: 7\./g)).toHaveLength(1)
})

test('on a slow line the second try waits until the list is there', async () => {
  vi.useFakeTimers()
  Object.assign(omemo, { account: anna, deviceId: 1 })
  const answer = xml('iq', { type: 'result' }, xml('pubsub', { xmlns: NS.PUBSUB }, itemsOf([7])))
  const request = () => new Promise((resolve) => setTimeout(resolve, 7000, answer))
  setXmpp({ iqCaller: { request } } as unknown as XmppClient)
  for (const devices of [undefined, [7]]) {
    const roster = getVerifiedRecipientRoster(boris)
    await vi.advanceTimersByTimeAsync(7000)
    expect((await roster)?.ids).toEqual(devices)
  }
  setXmpp(null)
  vi.useRealTimers()
})
