import { expect, test, vi } from 'vitest'
import { NS } from '@/core/namespaces'
import { bundleNode, itemContent, publishKeyNode, readRequest } from '@/crypto/manager/pepNodes'
import { prepareTestDevices, twoTestDevices } from '@/crypto/testing/device'
import { testDevice } from '@/crypto/testing/workerDevice'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

prepareTestDevices()

const withAttrs = (message: Element, attrs: Record<string, string>) =>
  xml('message', { ...message.attrs, ...attrs }, ...message.getChildElements())

test('a key that was used is told apart from a failure, and only in a replay', async () => {
  const { boris, here, there } = await twoTestDevices()
  await there.reads(await there.receives(await here.sends(boris, 'Раз')))
  await here.reads(await here.receives(await there.sends(here.omemo.account, 'Два')))
  const message = await there.receives(await here.sends(boris, 'Три'))
  expect(await there.reads(message)).toBe('Три')

  const again = withAttrs(message, { to: 'else@kavinta.test' }) // another chat: its cached key doesn't count
  const hint = expect.stringContaining('ключ уже израсходован')
  expect(await there.decryptMessage(again, { occasion: 'past' })).toEqual({ is: 'closed', why: 'read before', hint })
  expect(await there.decryptMessage(again)).toMatchObject({ why: 'broken' })
})

test('a text that comes live and from the archive at the same moment opens both times', async () => {
  const { boris, here, there } = await twoTestDevices()
  await there.reads(await there.receives(await here.sends(boris, 'Раз')))
  await here.reads(await here.receives(await there.sends(here.omemo.account, 'Два')))
  const live = await there.receives(await here.sends(boris, 'Три'))
  const neighbour = await there.receives(await here.sends(boris, 'Четыре'))
  const page = [live, neighbour].map((message) => ({ msg: withAttrs(message, {}) }))

  // The live copy isn't among the known ones yet, and then its page uses the key up.
  const operations = await import('@/crypto/keys/workerOperations')
  vi.spyOn(operations, 'workerGetCachedPayloadKey').mockImplementationOnce(async () => {
    await there.openTogether(page)
    return null
  })
  expect(await there.reads(live)).toBe('Три')
})

test('what says nothing doesn’t turn into a lost text when the archive tells of it', async () => {
  const { boris, here, there } = await twoTestDevices()
  const message = await there.receives(await here.sends(boris, ''))
  expect(await there.reads(message, { occasion: 'live' })).toBe('')
  expect(await there.decryptMessage(message, { occasion: 'past' })).toEqual({ is: 'nothing' })
})

test('a text without a key for this device names the devices it was for', async () => {
  const { boris, here, there } = await twoTestDevices()
  const message = await there.receives(await here.sends(boris, 'Привет'))
  const [key] = message.getChild('encrypted')!.getChild('header')!.getChildren('key')
  key!.attrs.jid = 'else@kavinta.test'
  const devices = `rid ${there.omemo.deviceId}, sid ${here.omemo.deviceId}, живое`
  expect(await there.decryptMessage(message)).toMatchObject({ why: 'no key', hint: expect.stringContaining(devices) })
})

test('nothing is read from a device that the contact did not have before', async () => {
  const { anna, boris, here, there } = await twoTestDevices()
  await there.listContactDevices(anna)
  const message = await there.receives(await here.sends(boris, 'Привет'))
  const keyless = await there.receives(await here.sends(boris, 'Привет'))
  for (const { attrs } of [message, keyless].map((one) => one.getChild('encrypted')!.getChild('header')!))
    attrs.sid = '4242'
  for (const key of keyless.getChild('encrypted')!.getChild('header')!.getChildren('key')) key.attrs.rid = '4343'
  // A room repeats both in the same moment.
  expect(await Promise.all([message, keyless].map((one) => there.decryptMessage(one)))).toMatchObject([
    { why: 'decision', hint: 'Новое устройство собеседника ждёт проверки отпечатка.' },
    { why: 'no key' }, // the user's word wouldn't open it
  ])
})

test('a device that nobody has isn’t remembered', async () => {
  const { boris, here, there } = await twoTestDevices()
  const { useSettings } = await import('@/core/settings/settingsStore') // Boris's, who came last
  const message = await there.receives(await here.sends(boris, 'Привет'))
  const header = message.getChild('encrypted')!.getChild('header')!
  header.attrs.sid = '4242'
  for (const key of header.getChildren('key')) key.children = ['MwAA']
  expect(await there.reads(message)).toBeNull()
  expect(JSON.stringify(useSettings.getState().omemoDeviceTrust)).not.toContain(':4242')
})

test('a contact whose published key changed gets nothing more', async () => {
  const { anna, boris, here, there } = await twoTestDevices()
  await here.sends(boris, 'Привет')
  const reply = await here.client.iqCaller.request(readRequest(anna, bundleNode(here.omemo.deviceId!)))
  const foreignKeys = itemContent(reply, 'bundle')!
  await publishKeyNode(there.client, bundleNode(there.omemo.deviceId!), foreignKeys)
  const [device] = await here.listContactDevices(boris)
  expect(device!.trust.reason).toBe('identity_changed')
  await expect(here.seals(boris, 'Тайна')).rejects.toMatchObject({ reason: 'no_trusted' })
})

test('a foreign key that was taken for that of a confirmed device goes when it is confirmed again', async () => {
  const { anna, boris, here, there } = await twoTestDevices()
  const { workerProcessPreKey } = await import('@/crypto/keys/workerOperations')
  const [device] = await there.listContactDevices(anna)
  const { deviceId, fingerprint } = device!
  const confirm = async () => {
    const told = new Promise((resolve) => there.onAnnounced('tremzor-omemo-device-verified', resolve))
    there.setContactDeviceTrust(anna, deviceId, 'verified', fingerprint)
    await told
  }
  await confirm()
  await workerProcessPreKey(boris, anna, deviceId, await (await testDevice(anna)).bundle(0))
  await confirm()
  expect(await there.reads(await there.receives(await here.sends(boris, 'Это я')))).toBe('Это я')
  await there.seals(anna, 'Привет')
})

test('a text that was read is a repeat under another id, and live also under its own once the chat forgot it', async () => {
  const { boris, here, there } = await twoTestDevices()
  const message = await there.receives(await here.sends(boris, 'Да, переводи'))
  expect(await there.reads(message, { occasion: 'live' })).toBe('Да, переводи')
  const other = withAttrs(message, { id: 'other' })
  for (const occasion of ['live', 'past'] as const) expect(await there.reads(other, { occasion })).toBe('')
  expect(await there.reads(message, { occasion: 'past' })).toBe('Да, переводи')
  expect(await there.reads(message, { occasion: 'live' })).toBe('')
})

test('a repeat can’t pass for a text that the chat holds', async () => {
  const { anna, boris, here, there } = await twoTestDevices()
  const shows = (id: string, author?: string) =>
    there.useSession.getState().addMessage({
      id,
      from: anna,
      to: boris,
      body: id,
      ts: 1,
      mine: false,
      ...(author && { encrypted: true, authenticatedSender: author }),
    })
  const message = await there.receives(await here.sends(boris, 'Да, переводи'))
  const open = (again: Element) => there.reads(again, { occasion: 'live' })
  expect(await open(message)).toBe('Да, переводи')

  const { id } = message.attrs
  const claims = xml('origin-id', { xmlns: NS.SID, id })
  const disguised = xml('message', { ...message.attrs, id: 'other' }, claims, ...message.getChildElements())
  shows('other', anna)
  expect(await open(disguised)).toBe('')
  shows(id!) // unencrypted, by whoever has her password
  expect(await open(message)).toBe('')
})
