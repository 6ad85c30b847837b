import { CONTROL_NS } from '@/core/protocol/controlPayload'
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { NS } from '@/core/namespaces'
import {
  bundleElement,
  bundleNode,
  DEVICE_LIST_NODE,
  deviceListElement,
  itemContent,
  publishKeyNode,
  readRequest,
} from '@/crypto/manager/pepNodes'
import {
  openTestDevice,
  prepareTestDevices,
  type TestDevice,
  twoTestDevices,
  publishedIds,
} from '@/crypto/testing/device'
import { getPublicBundle } from '@/crypto/worker/identity'
import { SnapshotKeyStore } from '@/crypto/worker/snapshotKeyStore'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { configureRequest } from '@/xmpp/client/publishNode'
import { connectPeer, makePeople, type Peer } from '@/xmpp/testing/people'

prepareTestDevices()
afterEach(() => void vi.useRealTimers())

const publish = (peer: Peer | TestDevice, node: string, item: Element) => publishKeyNode(peer.client, node, item)

test('two people write to each other', async () => {
  const { anna, boris, here, there } = await twoTestDevices()
  const first = await there.receives(await here.sends(boris, 'Привет'))
  expect(first.toString()).not.toContain('Привет')
  expect(await there.reads(first)).toBe('Привет')
  const answer = await here.receives(await there.sends(anna, 'И тебе'))
  expect(await here.reads(answer)).toBe('И тебе')
})

test('after a new start the keys are the same, and texts that were read or sent open again', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const [before, there] = [await openTestDevice(anna!), await openTestDevice(boris!)]
  await Promise.all([before.start(), there.start()])
  const own = await before.seals(boris!.jid, 'Моё')
  const received = await before.receives(await there.sends(anna!.jid, 'Чужое'))
  await before.reads(received)
  before.pauseAutomaticRepair({ forget: true })

  const after = await openTestDevice(anna!)
  await after.init(anna!.jid) // asks nothing
  expect(after.omemo.deviceId).toBe(before.omemo.deviceId)
  expect(await after.reads(received, { occasion: 'past' })).toBe('Чужое')
  const copy = xml('message', { from: anna!.jid, to: boris!.jid, type: 'chat' }, ...own)
  expect(await after.reads(copy, { occasion: 'past' })).toBe('Моё')
})

test('a further device reads its own texts, although the list was first seen without it', async () => {
  const [anna] = await makePeople('anna')
  const first = await connectPeer(anna!)
  const keys = await getPublicBundle(new SnapshotKeyStore())
  await publish(first, bundleNode(keys.deviceId), bundleElement(keys))
  await publish(first, DEVICE_LIST_NODE, deviceListElement([keys.deviceId]))
  const here = await openTestDevice(anna!)
  await here.start()
  const elements = await here.seals(anna!.jid, 'Себе')
  const copy = xml('message', { from: here.jid, to: anna!.jid, type: 'chat' }, ...elements)
  expect(await here.reads(copy)).toBe('Себе')
})

test('a sealed text may no longer go once one of its readers was refused, be it an own device', async () => {
  const [anna] = await makePeople('anna')
  const here = await openTestDevice(anna!)
  await here.start()
  const phone = await getPublicBundle(new SnapshotKeyStore())
  await publish(here, bundleNode(phone.deviceId), bundleElement(phone))
  await publish(here, DEVICE_LIST_NODE, deviceListElement([here.omemo.deviceId!, phone.deviceId]))
  const device = (await here.listContactDevices(anna!.jid)).find(({ deviceId }) => deviceId === phone.deviceId)
  const trust = (level: 'verified' | 'untrusted') =>
    here.setContactDeviceTrust(anna!.jid, device!.deviceId, level, device!.fingerprint)
  trust('verified')
  const sealed = await here.encryptMessage(anna!.jid, 'Себе')
  const mayGo = () => sealed.ok && sealed.mayStillGo()
  expect(mayGo()).toBe(true)
  trust('untrusted')
  expect(mayGo()).toBe(false)
})

describe('a text that only verified devices may read', () => {
  test('waits for the decision about each of them', async () => {
    const { boris, here, there } = await twoTestDevices()
    const options = { requireVerifiedRecipients: true }
    const refusal = { ok: false, reason: 'no_trusted', mustConfirm: true }
    expect(await here.encryptMessage(boris, 'Тайна', options)).toMatchObject(refusal)
    const [device] = await here.listContactDevices(boris)
    expect(device!.fingerprint).toBe((await there.getFingerprint())!.fingerprint)
    here.setContactDeviceTrust(boris, device!.deviceId, 'verified', device!.fingerprint)
    // The screen reads the devices once more while the message is on its way.
    const [id] = await Promise.all([here.sends(boris, 'Тайна', options), here.listContactDevices(boris)])
    expect(await there.reads(await there.receives(id))).toBe('Тайна')
  })

  test.for([
    { change: 'grows old', listed: undefined, answer: 'goes out' },
    { change: 'loses a device', listed: [], answer: 'goes out' },
    { change: 'gains a device', listed: [4242, 4343], answer: 'waits' },
  ])('$answer when the list $change while the text is prepared', async ({ listed, answer }) => {
    const { boris, here, there } = await twoTestDevices()
    const device = there.omemo.deviceId!
    const keys = await getPublicBundle(new SnapshotKeyStore())
    await publish(there, bundleNode(4242), bundleElement(keys))
    await publish(there, DEVICE_LIST_NODE, deviceListElement([device, 4242]))
    for (const { deviceId, fingerprint } of await here.listContactDevices(boris))
      here.setContactDeviceTrust(boris, deviceId, 'verified', fingerprint)

    vi.useFakeTimers({ toFake: ['Date'] })
    const encrypt = crypto.subtle.encrypt.bind(crypto.subtle)
    const size = new TextEncoder().encode('Тайна').length
    let isPrepared = false
    const sealing = vi.spyOn(crypto.subtle, 'encrypt').mockImplementation(async (...all) => {
      if (isPrepared || all[2].byteLength !== size) return encrypt(...all) // the keys are being stored meanwhile
      isPrepared = true
      if (listed) {
        await publish(there, DEVICE_LIST_NODE, deviceListElement([device, ...listed]))
        await here.listContactDevices(boris)
      } else vi.setSystemTime(Date.now() + 30_000)
      return encrypt(...all)
    })
    onTestFinished(() => sealing.mockRestore())
    const options = { requireVerifiedRecipients: true }
    const sent = here.sends(boris, 'Тайна', options)
    if (answer === 'waits') {
      await expect(sent).rejects.toThrow()
      // Where the list moves once more meanwhile, only the queue's next attempt learns what the text waits for.
      await expect.poll(() => here.encryptMessage(boris, 'Тайна', options)).toMatchObject({ mustConfirm: true })
    } else expect(await there.reads(await there.receives(await sent))).toBe('Тайна')
  })

  test('is judged by the list that the server pushes while it is asked for', async () => {
    const { boris, here, there } = await twoTestDevices()
    const list = xml('item', {}, deviceListElement([there.omemo.deviceId!]))
    const event = xml('event', { xmlns: `${NS.PUBSUB}#event` }, xml('items', { node: DEVICE_LIST_NODE }, list))
    const request = here.client.iqCaller.request.bind(here.client.iqCaller)
    vi.spyOn(here.client.iqCaller, 'request').mockImplementation((iq, timeout) => {
      if (iq.attrs.to === boris) here.handlePubsubEvent(xml('message', { from: boris }, event))
      return request(iq, timeout)
    })
    await expect(here.sends(boris, 'Тайна', { requireVerifiedRecipients: true })).rejects.toThrow('Подтвердите')
  })

  test('is released once a listed device turns out to be without keys', async () => {
    const { boris, here, there } = await twoTestDevices()
    await publish(there, DEVICE_LIST_NODE, deviceListElement([there.omemo.deviceId!, 4242]))
    const send = () => here.seals(boris, 'Тайна', { requireVerifiedRecipients: true })
    const released = vi.fn()
    here.onAnnounced('tremzor-omemo-device-list-changed', released)

    vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
    await expect(send()).rejects.toThrow('Подтвердите отпечатки')
    here.setContactDeviceTrust(boris, there.omemo.deviceId!, 'verified')
    await expect(send()).rejects.toThrow('Подтвердите отпечатки')
    released.mockClear()
    await vi.advanceTimersByTimeAsync(30_000)
    await vi.waitUntil(() => released.mock.calls.length > 0, 15_000)
    expect(released).toHaveBeenCalledWith({ account: here.omemo.account, peer: boris })
    const keys = (await send())[0]!.getChild('header')!.getChildren('key')
    expect(keys.map((key) => Number(key.attrs.rid))).toEqual([there.omemo.deviceId, here.omemo.deviceId])
  })
})

test('a server that was set back and forgot a device has it again with the next connection', async () => {
  const { anna, boris, here, there } = await twoTestDevices()
  const node = bundleNode(here.omemo.deviceId!)
  const before = await publishedIds(there, anna, node, 'preKeyPublic')
  for (const forgotten of [node, DEVICE_LIST_NODE])
    await here.client.iqCaller.set(xml('pubsub', { xmlns: `${NS.PUBSUB}#owner` }, xml('delete', { node: forgotten })))
  here.pauseAutomaticRepair()
  await here.init(anna)
  await vi.waitUntil(async () => {
    const listed = await publishedIds(there, anna, DEVICE_LIST_NODE, 'device').catch((): string[] => [])
    return listed.includes(String(here.omemo.deviceId))
  }, 5000)
  expect(await publishedIds(there, anna, node, 'preKeyPublic')).toEqual(before)

  const publishes = vi.spyOn(here.client.iqCaller, 'request')
  here.pauseAutomaticRepair()
  await here.init(anna)
  await here.seals(boris, 'Я тут')
  expect(publishes.mock.calls.filter(([iq]) => iq.attrs.type === 'set')).toEqual([])
})

test('keys that a thief put in the place of a device’s own are gone with the next connection', async () => {
  const { anna, here, there } = await twoTestDevices()
  const node = bundleNode(here.omemo.deviceId!)
  const identity = async () =>
    itemContent(await there.client.iqCaller.request(readRequest(anna, node)), 'bundle')!.getChildText('identityKey')
  const own = await identity()
  await publish(here, node, bundleElement(await getPublicBundle(new SnapshotKeyStore())))
  expect(await identity()).not.toBe(own)
  await here.completeOwnKeys()
  expect(await identity()).toBe(own)
})

test('a quiet chat can be read in a browser after a year of busy ones', async () => {
  const { boris, here, there } = await twoTestDevices()
  const { workerBatch } = await import('@/crypto/keys/workerOperations') // of the one opened last
  const texts = (count: number) =>
    workerBatch(boris, async (keys) => {
      for (let n = 0; n < count; n++) await keys.cachePayloadKey(crypto.randomUUID(), 'key#digest')
    })
  const text = await there.receives(await here.sends(boris, 'С днём рождения'))
  expect(await there.reads(text)).toBe('С днём рождения')
  for (let month = 0; month < 2; month++) {
    await texts(4500)
    await there.reinit(boris)
  }
  expect(await there.reads(text, { occasion: 'past' })).toBe('С днём рождения')
  expect(await there.reads(text)).toBeNull() // the worker has forgotten its key
})

test('a device that was put back to an earlier day reads in the archive what it has sent since, and is read again', async () => {
  const { anna, boris, here, there } = await twoTestDevices()
  const { runWorkerOperation, workerRequest } = await import('@/crypto/keys/workerClient') // of the one opened last
  const arrives = async (text: string) =>
    expect(await here.reads(await here.receives(await there.sends(anna, text)))).toBe(text)
  await there.reinit(boris) // from its second start on, a device knows what it has sent
  await arrives('Раз')
  const snapshot = await runWorkerOperation(() => workerRequest({ op: 'dumpSnapshot' }))
  const sent = xml('message', { from: boris, to: anna, type: 'chat', id: 'sent' }, ...(await there.seals(anna, 'Два')))
  expect(await here.reads(sent)).toBe('Два')
  await runWorkerOperation(() => workerRequest({ op: 'loadSnapshot', snapshot }))
  expect(await there.reads(sent, { occasion: 'past', stamp: Date.now() })).toBe('Два')
  await arrives('Три')
})

test('a prekey that was used leaves the server soon, and the device list is left alone', async () => {
  const { boris, here, there } = await twoTestDevices()
  const node = bundleNode(there.omemo.deviceId!)
  const before = await publishedIds(here, boris, node, 'preKeyPublic')
  expect(before).toEqual(Array.from({ length: 20 }, (_, i) => String(i + 1)))
  await there.reads(await there.receives(await here.sends(boris, 'Привет')))
  const after = await vi.waitUntil(async () => {
    const ids = await publishedIds(here, boris, node, 'preKeyPublic')
    return ids.includes('21') && ids
  }, 15_000)
  expect(before.filter((id) => !after.includes(id))).toHaveLength(1)
})

test('another program that drops this device from the own list is corrected, without losing its own device', async () => {
  const [anna] = await makePeople('anna')
  const here = await openTestDevice(anna!)
  await here.start()
  const list = deviceListElement([4242])
  await publish(await connectPeer(anna!), DEVICE_LIST_NODE, list)
  const items = xml('items', { node: DEVICE_LIST_NODE }, xml('item', {}, list))
  const push = xml('message', { from: anna!.jid }, xml('event', { xmlns: `${NS.PUBSUB}#event` }, items))
  expect(here.handlePubsubEvent(push)).toBe(true)
  await vi.waitUntil(async () => {
    const ids = await publishedIds(here, anna!.jid, DEVICE_LIST_NODE, 'device')
    return ids.includes(String(here.omemo.deviceId)) && ids.includes('4242')
  }, 15_000)
})

test('keys that older versions showed to contacts only are opened for everybody, also those of a device that is off', async () => {
  const [[anna], [vera]] = [await makePeople('anna'), await makePeople('vera')]
  const before = await openTestDevice(anna!)
  await before.start()
  const phone = await getPublicBundle(new SnapshotKeyStore())
  const ids = [before.omemo.deviceId!, phone.deviceId]
  await publish(before, bundleNode(phone.deviceId), bundleElement(phone))
  await publish(before, DEVICE_LIST_NODE, deviceListElement(ids))
  const nodes = [DEVICE_LIST_NODE, ...ids.map(bundleNode)]
  for (const node of nodes)
    await before.client.iqCaller.request(configureRequest(node, { access_model: 'presence' }, 'close'))
  before.pauseAutomaticRepair({ forget: true })

  const stranger = await openTestDevice(vera!)
  await stranger.start()
  const room = 'club@groups.kavinta.test'
  stranger.saveRoomRecipients(vera!.jid, room, [anna!.jid])
  await expect(stranger.seals(room, 'Всем', { members: [anna!.jid] })).rejects.toMatchObject({ reason: 'no_devices' })

  const after = await openTestDevice(anna!)
  await after.init(anna!.jid)
  for (const node of nodes)
    await vi.waitUntil(() => stranger.client.iqCaller.request(readRequest(anna!.jid, node)).catch(() => false), 10_000)
  await stranger.seals(room, 'Всем', { members: [anna!.jid] })
})

test('a group text goes to confirmed people only, and is read once its sender is known', async () => {
  const { anna, boris, here, there } = await twoTestDevices()
  const room = 'club@groups.kavinta.test'
  const options = { members: [boris], awayMembers: ['gone@kavinta.test'] }
  await expect(here.seals(room, 'Всем', options)).rejects.toThrow(
    'Проверьте участников защищённой комнаты перед отправкой',
  )

  here.saveRoomRecipients(anna, room, [boris, 'gone@kavinta.test'])
  const elements = await here.seals(room, 'Всем', options)
  const keys = elements[0]!.getChild('header')!.getChildren('key')
  expect(keys.map((key) => key.attrs.jid)).toEqual([boris, anna])

  const message = xml('message', { from: `${room}/Аня`, to: there.jid, type: 'groupchat', id: 'm1' }, ...elements)
  expect(await there.reads(message)).toBeNull()
  there.useSession.getState().setMucOccupant(room, 'Аня', true, `${anna}/phone`)
  expect(await there.reads(message)).toBe('Всем')
})

test('what takes words back goes to people and devices that may read no more, and waits for none of them', async () => {
  const [anna, boris, vera] = await makePeople('anna', 'boris', 'vera')
  const [here, there, far] = [await openTestDevice(anna!), await openTestDevice(boris!), await connectPeer(vera!)]
  await Promise.all([here.start(), there.start()])
  const room = 'club@groups.kavinta.test'
  here.saveRoomRecipients(anna!.jid, room, [boris!.jid])
  await here.seals(room, 'Тайна', { members: [boris!.jid] })

  const stolen = there.omemo.deviceId!
  here.setContactDeviceTrust(boris!.jid, stolen, 'untrusted')
  there.pauseAutomaticRepair({ forget: true }) // a lost phone puts itself back on the list
  await publish(there, DEVICE_LIST_NODE, deviceListElement([4242]))
  await here.listContactDevices(boris!.jid)
  const keys = await getPublicBundle(new SnapshotKeyStore())
  await publish(far, bundleNode(keys.deviceId), bundleElement(keys))
  await publish(far, DEVICE_LIST_NODE, deviceListElement([keys.deviceId]))
  const takenBack = { members: [boris!.jid, vera!.jid, 'gone@kavinta.test'], readers: 'refused too' } as const
  for (const [to, options, readers] of [
    [room, takenBack, [stolen, keys.deviceId, here.omemo.deviceId]],
    [boris!.jid, { readers: 'refused too' }, [stolen, here.omemo.deviceId]],
  ] as const) {
    const [sealed] = await here.seals(to, 'Назад', options)
    const header = sealed!.getChild('header')!
    expect(header.getChildren('key').map(({ attrs }) => Number(attrs.rid))).toEqual(readers)
  }
})

test('a group text waits for the keys of a reader who is away while his server is slow, in a cabin it does not', async () => {
  const { anna, boris, here } = await twoTestDevices()
  const [vera] = await makePeople('vera')
  await (await openTestDevice(vera!)).start()
  const readers = async (room: string) => {
    here.saveRoomRecipients(anna, room, [boris, vera!.jid])
    const [sealed] = await here.seals(room, 'Я в пути', { members: [boris], awayMembers: [vera!.jid] })
    const keys = sealed!.getChild('header')!.getChildren('key')
    return keys.map(({ attrs }) => attrs.jid)
  }
  const request = here.client.iqCaller.request.bind(here.client.iqCaller)
  let late = DEVICE_LIST_NODE
  vi.spyOn(here.client.iqCaller, 'request').mockImplementation((iq, timeout) =>
    iq.attrs.to === vera!.jid && iq.toString().includes(late)
      ? Promise.reject(new Error('slow'))
      : request(iq, timeout),
  )
  const group = 'club@groups.kavinta.test'
  await expect(readers(group)).rejects.toMatchObject({ reason: 'no_session' })
  expect(await readers('music-1@groups.kavinta.test')).toEqual([boris, anna])
  late = '.bundles:'
  await expect(readers(group)).rejects.toMatchObject({ reason: 'no_session' })
  late = 'nothing'
  expect(await readers(group)).toEqual([boris, vera!.jid, anna])
})

test('a typing error on either side of the @ is no list that a second look could read', async () => {
  const [anna] = await makePeople('anna')
  const here = await openTestDevice(anna!)
  await here.start()
  const { fetchDeviceList, isDeviceListRefused } = await import('@/crypto/manager/deviceLists')
  const typed = ['borsi@kavinta.test', 'boris@kavinta.tset']
  await Promise.all(typed.map((jid) => fetchDeviceList(jid)))
  expect(typed.filter(isDeviceListRefused)).toEqual(typed)
})

test('a member without keys, or with broken ones, keeps no text from the others, and reads once he has some', async () => {
  const [anna, boris, vera] = await makePeople('anna', 'boris', 'vera')
  const [here, there, far] = [await openTestDevice(anna!), await openTestDevice(boris!), await connectPeer(vera!)]
  await Promise.all([here.start(), there.start()])
  const room = 'club@groups.kavinta.test'
  const members = [boris!.jid, vera!.jid]
  here.saveRoomRecipients(anna!.jid, room, members)
  const readers = async () => {
    const [sealed] = await here.seals(room, 'Всем', { members })
    return sealed!
      .getChild('header')!
      .getChildren('key')
      .map(({ attrs }) => attrs.jid)
  }
  expect(await readers()).toEqual([boris!.jid, anna!.jid])

  const keys = await getPublicBundle(new SnapshotKeyStore())
  const broken = { ...keys, signedPreKeySigB64: keys.signedPreKeySigB64.replace(/^..../, 'AAAA') }
  await publish(far, bundleNode(keys.deviceId), bundleElement(broken))
  await publish(far, DEVICE_LIST_NODE, deviceListElement([keys.deviceId]))
  expect(await readers()).toEqual([boris!.jid, anna!.jid])

  await publish(far, bundleNode(keys.deviceId), bundleElement(keys))
  expect(await readers()).toEqual([boris!.jid, vera!.jid, anna!.jid])

  // A new phone after the old one: nobody but its owner waits for the word about it.
  await publish(far, DEVICE_LIST_NODE, deviceListElement([4242]))
  vi.useFakeTimers({ toFake: ['Date'] })
  vi.setSystemTime(Date.now() + 600_000) // the list is read anew
  expect(await readers()).toEqual([boris!.jid, anna!.jid])
})

test('archived texts open again after a crash, and their keys are saved once for all', async () => {
  const { boris, here, there } = await twoTestDevices()
  const texts = Array.from({ length: 12 }, (_, n) => `Текст ${n}`)
  const archived: Element[] = []
  for (const text of texts) archived.push(await there.receives(await here.sends(boris, text)))
  await there.openTogether(archived.map((msg) => xml('message', msg.attrs, ...msg.children)).map((msg) => ({ msg })))
  there.killWorker(new Error('crash'))
  await vi.waitUntil(there.canEncrypt, 15_000)
  await there.saveWaitingKeys(boris).catch(() => {}) // it tells that they are lost, unless a used key was replaced
  const save = vi.spyOn(localStorage, 'setItem')
  await there.openTogether(archived.map((msg) => ({ msg })))
  await there.saveWaitingKeys(boris)
  const opened = []
  for (const message of archived) opened.push(await there.reads(message, { occasion: 'past' }))
  expect(opened).toEqual(texts)
  // On a busy machine the used one-time key is replaced meanwhile.
  expect(save.mock.calls.filter(([key]) => key === `tremzorchat-omemo:${boris}`).length).toBeLessThanOrEqual(2)
})

test('the archive leaves the signal of a call to whoever takes it live', async () => {
  const { boris, here, there } = await twoTestDevices()
  const live = await there.receives(await here.sends(boris, 'Звонок'))
  const copy = xml('message', live.attrs, ...live.children, xml('control', { xmlns: CONTROL_NS, kind: 'call' }))
  const texts = [
    await there.receives(await here.sends(boris, 'Раз')),
    await there.receives(await here.sends(boris, 'Два')),
  ]
  await there.openTogether([copy, ...texts].map((msg) => ({ msg })))
  expect(await there.reads(live, { readOnce: true })).toBe('Звонок')
})

test('encryption comes back by itself when the crypto worker died', async () => {
  const { boris, here, there } = await twoTestDevices()
  here.killWorker(new Error('out of memory'))
  expect(here.canEncrypt()).toBe(false)
  await vi.waitUntil(here.canEncrypt, 15_000)
  expect(await there.reads(await there.receives(await here.sends(boris, 'Привет')))).toBe('Привет')
})
