import { expect, it, vi } from 'vitest'
import { NS } from '@/core/namespaces'
import { conversationKey } from '@/core/jid'
import type { OpenedBackup } from '@/crypto/backup/restoreBackup'
import { testBrowser } from '@/crypto/testing/browser'
import { bundleNode, DEVICE_LIST_NODE } from '@/crypto/manager/pepNodes'
import type { OwnDeviceRow } from '@/crypto/manager/deviceListing'
import { openTestDevice, prepareTestDevices, publishedIds, type TestDevice } from '@/crypto/testing/device'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { makePeople, type Person } from '@/xmpp/testing/people'

const { showToast } = vi.hoisted(() => ({ showToast: vi.fn() }))
vi.mock('@/core/notify/toast', async (original) => ({ ...(await original<object>()), showToast }))
vi.mock('@/xmpp/archive/readAgain', { spy: true })
prepareTestDevices()

const PASSWORD = 'пароль-бэкапа'

/** Two people; the second one's copies of the modules are those that the test imports. */
async function twoPeople() {
  const [anna, boris] = await makePeople('anna', 'boris')
  const there = await openTestDevice(boris!)
  await there.start()
  const here = await openTestDevice(anna!)
  await here.start()
  return {
    anna: anna!.jid,
    boris: boris!.jid,
    here,
    there,
    ...(await import('./createBackup')),
    ...(await import('./backupFile')),
    ...(await import('./restoreBackup')),
    ...(await import('./replaceKeysInUse')),
    ...(await import('@/crypto/notesPorts')),
    readArchivesAgain: (await import('@/xmpp/archive/readAgain')).readArchivesAgain,
  }
}

const isGreeting = ({ attrs }: Element) => attrs.id?.startsWith('omkr') === true

it('texts still reach people after a restore, and what was written is back', async () => {
  const { anna, boris, here, there, ...backup } = await twoPeople()
  const arrives = async (text: string) => {
    const message = await there.receives(await here.sends(boris, text))
    expect(await there.reads(message)).toBe(text)
  }
  await arrives('До копии')
  // The next key exchange must not meet the key that this one used up.
  const keys = bundleNode(there.omemo.deviceId!)
  await vi.waitUntil(async () => (await publishedIds(here, boris, keys, 'preKeyPublic')).includes('21'), 15_000)
  const chat = conversationKey(anna, boris)
  const kept = { id: 'kept', from: anna, to: boris, body: 'До копии', ts: 1, mine: true }
  here.useSession.setState({ messages: { [chat]: [kept] } })
  const file = backup.formatBackupFile(await backup.createBackup(PASSWORD))
  expect(file).toMatch(/^tremzorchat-backup:v1\n\{"v":1,"kind":"tremzor-backup","account":"anna/)
  const device = here.omemo.deviceId

  await arrives('После копии')
  const answer = async (text: string) => {
    const message = await here.receives(await there.sends(anna, text))
    expect(await here.reads(message)).toBe(text)
    return message
  }
  await answer('Ответ')
  await arrives('И ещё раз')
  const last = await answer('Уже под ключами, которых в копии нет')
  here.useSession.setState({ messages: {} })
  const opened = await backup.openBackup(PASSWORD, backup.parseBackupFile(file))
  const restored = backup.replaceKeysInUse(opened)
  expect(here.canEncrypt()).toBe(false)
  expect(await restored).toBe('none')
  expect(backup.readArchivesAgain).toHaveBeenCalledOnce() // for messages that came meanwhile
  expect(here.omemo).toMatchObject({ deviceId: device, ready: true })
  expect(here.useSession.getState().messages[chat]).toEqual([kept])
  await arrives('После восстановления')
  await arrives('Ничего не пропало')
  expect(await here.reads(last, { occasion: 'past' })).not.toBeNull()
})

it('what a friend says first after a restore opens: only a text could be asked for again', async () => {
  const { anna, boris, here, there, createBackup, openBackup, replaceKeysInUse } = await twoPeople()
  const talk = async () => {
    await there.reads(await there.receives(await here.sends(boris, 'Вопрос')))
    await here.reads(await here.receives(await there.sends(anna, 'Ответ')))
  }
  await talk()
  const copy = await createBackup(PASSWORD)
  await talk()
  await talk()
  here.useSession.getState().setContacts([{ jid: boris, name: 'Борис', subscription: 'both' }])
  here.useSession.getState().removeChatLocal(boris) // his call must ring all the same
  ;(await import('@/xmpp/roster/knownPeople')).noteRosterLoaded()
  there.messages.length = 0
  await replaceKeysInUse(await openBackup(PASSWORD, copy))
  await there.reads(await vi.waitUntil(() => there.messages.find(isGreeting), 10_000))
  const first = await here.receives(await there.sends(anna, 'Первое'))
  expect(await here.reads(first)).toBe('Первое')
})

it('so does what a device says that is only confirmed after the restore', async () => {
  const { anna, boris, here, there, createBackup, openBackup, replaceKeysInUse } = await twoPeople()
  const copy = await createBackup(PASSWORD)
  await there.reads(await there.receives(await here.sends(boris, 'Вопрос')))
  await replaceKeysInUse(await openBackup(PASSWORD, copy))
  const [{ deviceId, fingerprint }] = (await here.listContactDevices(boris)) as [OwnDeviceRow]
  here.setContactDeviceTrust(boris, deviceId, 'verified', fingerprint)
  await there.reads(await vi.waitUntil(() => there.messages.find(isGreeting), 10_000))
  const first = await here.receives(await there.sends(anna, 'Первое'))
  expect(await here.reads(first)).toBe('Первое')
})

it('whoever restored his keys and only reads a group can open the next texts there', async () => {
  const { anna, boris, here, there, createBackup, openBackup, replaceKeysInUse } = await twoPeople()
  const room = 'club@groups.kavinta.test'
  here.saveRoomRecipients(anna, room, [boris])
  there.saveRoomRecipients(boris, room, [anna])
  here.useSession.getState().setMucOccupant(room, 'Боря', true, `${boris}/phone`)
  const say = async (text: string) => {
    const elements = await there.seals(room, text, { members: [anna] })
    const message = xml('message', { from: `${room}/Боря`, type: 'groupchat', id: text }, ...elements)
    return here.reads(message, { occasion: 'live' })
  }
  const copy = await createBackup(PASSWORD)
  const turns = async () => {
    expect(await say('До копии')).toBe('До копии')
    await there.reads(await there.receives(await here.sends(boris, 'Вижу')))
  }
  await turns()
  await turns()
  const greeting = () => vi.waitUntil(() => there.messages.find(isGreeting), 10_000)
  await here.maybeAutoRepair(boris) // one under the lost keys doesn't count
  await greeting()
  there.messages.length = 0
  await replaceKeysInUse(await openBackup(PASSWORD, copy))
  expect(await say('Закрыто')).toBeNull()
  expect(await there.reads(await greeting())).toBe('')
  expect(await say('Открыто')).toBe('Открыто')

  await turns()
  there.messages.length = 0
  await replaceKeysInUse(await openBackup(PASSWORD, copy))
  here.saveRoomRecipients(anna, room, []) // as on a new computer
  expect(await say('Чужой')).toBeNull()
  here.saveRoomRecipients(anna, room, [boris])
  expect(await there.reads(await greeting())).toBe('')
  expect(await say('Снова свой')).toBe('Снова свой')
})

/** Somebody makes a backup, begins as a new device on another computer, and restores it there later. */
async function laterRestore(
  person: Person,
  beforeCopy: () => Promise<void> = async () => {},
  afterCopy: (before: TestDevice) => Promise<void> = async () => {},
) {
  const before = await openTestDevice(person)
  await before.start()
  await beforeCopy()
  const { deviceId } = before.omemo
  const envelope = await (await import('./createBackup')).createBackup(PASSWORD)
  await afterCopy(before)
  before.pauseAutomaticRepair({ forget: true })

  testBrowser()
  const here = await openTestDevice(person)
  await here.start()
  const { openBackup, restoreBackup } = await import('./restoreBackup')
  const { replaceKeysInUse } = await import('./replaceKeysInUse')
  return {
    deviceId,
    here,
    listed: (device = here) => publishedIds(device, person.jid, DEVICE_LIST_NODE, 'device'),
    restore: async (changes: Partial<OpenedBackup> = {}) =>
      replaceKeysInUse({ ...(await openBackup(PASSWORD, envelope)), ...changes }),
    /** The browser is killed once the keys are stored, and forgets the last minute of local storage. */
    dieWhileRestoring: async () => {
      const item = `tremzorchat-omemo:${person.jid}`
      const onDisk = localStorage.getItem(item)!
      await restoreBackup(await openBackup(PASSWORD, envelope))
      here.pauseAutomaticRepair({ forget: true })
      localStorage.setItem(item, onDisk)
      const again = await openTestDevice(person)
      await again.start()
      return again
    },
  }
}

it('whoever began as a new device and restores his old one later has only that on his list', async () => {
  const [anna] = await makePeople('anna')
  const { deviceId, listed, restore } = await laterRestore(anna!)
  expect(await listed()).toHaveLength(2)
  await restore()
  expect(await listed()).toEqual([String(deviceId)])
})

it('so has he whose new device was written to, and asked for a text, but wrote none', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const there = await openTestDevice(boris!)
  await there.start()
  const { deviceId, here, listed, restore } = await laterRestore(anna!)
  expect(await here.reads(await here.receives(await there.sends(anna!.jid, 'Ты здесь?')))).toBe('Ты здесь?')
  expect(await here.maybeAutoRepair(boris!.jid)).toMatchObject({ ok: true })
  await here.seals(boris!.jid, 'Запрос', { readOnce: true })
  await restore()
  expect(await listed()).toEqual([String(deviceId)])
})

it('a text that the new device has asked for is asked for again with the restored keys', async () => {
  const [anna] = await makePeople('anna')
  const boris = 'boris@kavinta.test'
  const { here, restore } = await laterRestore(anna!)
  const requestedAt = Date.now()
  const expiresAt = requestedAt + 60_000
  const recoveryRequest = { requestedAt, expiresAt, state: 'waiting' as const }
  const locked = { id: 'm1', from: boris, to: anna!.jid, body: '🔒', ts: 1, mine: false, omemoError: true }
  here.storeAuthorization(anna!.jid, { peer: boris, messageId: 'm1', requestedAt, expiresAt })
  here.useSession.getState().addMessage({ ...locked, recoveryRequest })
  const stateNow = async () => {
    const { getMessageRecoveryState } = await import('@/crypto/recovery/recoveryState')
    return getMessageRecoveryState(here.useSession.getState().messages[conversationKey(anna!.jid, boris)]![0]!)
  }
  expect(await stateNow()).toBe('waiting')
  await restore()
  expect(await stateNow()).toBe('idle')
})

it('a browser that dies during a restore keeps the restored keys, and the next start does the rest', async () => {
  const [anna] = await makePeople('anna')
  const { deviceId, listed, dieWhileRestoring } = await laterRestore(anna!)
  const again = await dieWhileRestoring()
  expect(again.omemo.deviceId).toBe(deviceId)
  await expect.poll(() => listed(again)).toEqual([String(deviceId)])
})

it('what the new device wrote meanwhile can be read by its owner, and by others once they confirm it', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const there = await openTestDevice(boris!)
  await there.start()
  const { here, restore } = await laterRestore(anna!, async () => {
    await there.listContactDevices(anna!.jid) // from now on a further one is new to Boris
  })
  const { deviceId } = here.omemo
  const message = await there.receives(await here.sends(boris!.jid, 'С нового'))
  expect(await there.reads(message)).toBeNull()
  await restore()
  expect(await here.reads(message, { occasion: 'past' })).toBe('С нового')
  const device = (await there.listContactDevices(anna!.jid)).find((listed) => listed.deviceId === deviceId)
  there.setContactDeviceTrust(anna!.jid, device!.deviceId, 'verified', device!.fingerprint)
  expect(await there.reads(message)).toBe('С нового')
})

it('whoever signs in anew leaves his keys to the other computer, and still reads what he has read', async () => {
  const { anna, boris, here, there, beginWithNewKeys } = await twoPeople()
  const { deviceId } = here.omemo
  await there.receives(await here.sends(boris, 'Привет'))
  const message = await here.receives(await there.sends(anna, 'И тебе'))
  expect(await here.reads(message)).toBe('И тебе')
  await beginWithNewKeys()
  expect(here.omemo.ready).toBe(true)
  expect(here.omemo.deviceId).not.toBe(deviceId)
  const listed = await publishedIds(here, anna, DEVICE_LIST_NODE, 'device')
  expect(listed.toSorted()).toEqual([deviceId, here.omemo.deviceId].map(String).toSorted())
  expect(await here.reads(message, { occasion: 'past' })).toBe('И тебе')
  await here.sends(boris, 'Я снова здесь')
})

it('a device that was refused before the backup is refused on the new computer', async () => {
  const [anna] = await makePeople('anna')
  const phone = ['boris@kavinta.test', 7] as const
  const { restore } = await laterRestore(anna!, async () =>
    (await import('@/crypto/trust/deviceTrust')).setDeviceTrust(...phone, 'untrusted'),
  )
  const { canEncryptToDevice } = await import('@/crypto/trust/deviceTrust')
  expect(canEncryptToDevice(...phone)).toBe(true)
  await restore()
  expect(canEncryptToDevice(...phone)).toBe(false)
})

const REFUSALS = 'urn:tremzor:refusals:0'

it.each([
  { what: 'is refused on the new computer', isThere: true, id: 8, days: 100 },
  { what: 'may be any, says the new computer when the note of it is gone', isThere: false, id: 9, days: 100 },
  { what: 'may be any, it says also on the same day', isThere: false, id: 10, days: 0 },
])('a device that was refused after the backup $what', async ({ isThere, id, days }) => {
  showToast.mockClear()
  const [anna] = await makePeople('anna')
  const phone = ['boris@kavinta.test', id] as const
  const readNote = async ({ client }: TestDevice) => {
    const { readNotes } = await import('@/xmpp/client/readNotes')
    return String(await readNotes(client, REFUSALS))
  }
  const { here, restore } = await laterRestore(anna!, undefined, async (before) => {
    await vi.waitUntil(() => readNote(before))
    const first = await readNote(before)
    ;(await import('@/crypto/trust/deviceTrust')).setDeviceTrust(...phone, 'untrusted')
    await vi.waitUntil(async () => (await readNote(before)) !== first)
  })
  expect(await readNote(here)).not.toContain('boris')
  const node = xml('delete', { node: REFUSALS })
  if (!isThere)
    await here.client.iqCaller.request(xml('iq', { type: 'set' }, xml('pubsub', { xmlns: NS.PUBSUB_OWNER }, node)))
  await restore({ savedAt: Date.now() - days * 24 * 3_600_000 })
  const { canEncryptToDevice } = await import('@/crypto/trust/deviceTrust')
  expect(canEncryptToDevice(...phone)).toBe(!isThere)
  expect(showToast.mock.calls.some(([text]) => String(text).includes('вы перестали доверять'))).toBe(!isThere)
})

it('encryption goes on with the old keys when the file is somebody else’s', async () => {
  const { anna, here, ...backup } = await twoPeople()
  const opened = await backup.openBackup(PASSWORD, await backup.createBackup(PASSWORD))
  await expect(backup.replaceKeysInUse({ ...opened, account: 'eva@kavinta.test' })).rejects.toThrow(
    `Файл от eva@kavinta.test, а вход как ${anna}. Сначала тот же аккаунт.`,
  )
  expect(here.omemo).toMatchObject({ account: anna, ready: true })
})

it('notes that cannot be restored are told, and keep nobody from his keys', async () => {
  const { here, notesVault, ...backup } = await twoPeople()
  const vault = { v: 1 as const, notes: [{ id: 'one' }], trash: [] }
  let unplug = () => {}
  // The notes only answer once they were asked to come.
  const forget = notesVault.load.connect(async () => {
    unplug = notesVault.readCurrentVault.connect(() => vault)
  })
  const envelope = await backup.createBackup(PASSWORD)
  unplug()
  forget()
  const opened = await backup.openBackup(PASSWORD, envelope)
  expect(opened.notes).toEqual(vault)
  expect(await backup.restoreBackup(opened)).toBe('error')

  const damaged = await backup.openBackup(PASSWORD, { ...envelope, syn: { ...envelope.syn!, ct: 'AAAA' } })
  expect(damaged).toMatchObject({ notesBroken: true, identity: { deviceId: here.omemo.deviceId } })
  expect(await backup.restoreBackup(damaged)).toBe('broken')
})
