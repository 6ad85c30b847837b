/*
 * Drives cabinList with signed-in test accounts and checks what the user would see: the rows and
 * the open cabin in useCabinSnapshot, and the toasts. The cabin session is a test one or has
 * single methods plugged, while a second connection of the owner changes rooms behind the list's
 * back. Such changes arrive on their own time, so those checks wait through `soon`. The tests also
 * cover the races of presses, refreshes and removals.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { handleEncryptedRoomInvite } from '@/cabins/invites/keepInvite'
import { cabinList } from '@/cabins/list/cabinList'
import { noteRefused } from '@/cabins/list/closedDoors'
import { forgetCabin } from '@/cabins/list/forgetCabin'
import { useCabinSnapshot } from '@/cabins/list/useCabinSnapshot'
import { watchCabins } from '@/cabins/list/watchCabins'
import { joinMusicRoomMuc, musicRoomJidFor } from '@/cabins/rooms/cabinRooms'
import { cabinSession } from '@/cabins/ports'
import { createMusicRoom } from '@/cabins/rooms/createCabinRoom'
import { fetchPrivateCabins } from '@/cabins/service/serviceCabins'
import { testCabinSession } from '@/cabins/testing/cabinSession'
import { eachOnNewDevice, signIn } from '@/cabins/testing/newDevice'
import { usePromptDialog } from '@/core/ask/prompt'
import { NS } from '@/core/namespaces'
import { toastRoot } from '@/core/notify/toast'
import { xml } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { encryption } from '@/xmpp/ports'
import { upsertBookmark } from '@/xmpp/rooms/bookmarks'
import { mucRoomExists } from '@/xmpp/rooms/lastingRooms'
import { connectPeer, control, makePeople, type Person } from '@/xmpp/testing/people'
import { plug } from '@/xmpp/testing/plug'
import { sealAnswer } from '@/xmpp/testing/sealAnswer'

eachOnNewDevice()
// Checks such as `toasts().at(-1)` and the exact list of toasts must not meet messages of the test
// before.
beforeEach(() => toastRoot().replaceChildren())

const yes = () => Promise.resolve(true)
const rows = () => useCabinSnapshot.getState().rows
const soon = (look: () => unknown) => vi.waitFor(look, 20_000)
const toasts = () => Array.from(toastRoot().querySelectorAll('.toast-text'), (toast) => toast.textContent)
const membership = (person: Person, affiliation: string) =>
  xml('query', { xmlns: NS.MUC_ADMIN }, xml('item', { jid: person.jid, affiliation }))

test('a cabin is made once, found by who was invited, and gone when his access ends', async () => {
  const [anna, boris] = (await makePeople('anna', 'boris')) as [Person, Person]
  const invitations: string[] = []
  // The stub keeps the plain text of each invitation, so that the test can hand it to the guest
  // itself later on.
  plug(encryption.encryptMessage, async (_to, text) => {
    invitations.push(text)
    return sealAnswer(xml('encrypted', { xmlns: 'test' }))
  })
  testCabinSession()
  watchCabins()
  await signIn(anna)
  const press = () => cabinList.create('Sonata-7', { pin: '4729', see: [boris.jid, anna.jid], confirm: yes })
  // The second press comes while the first is still running, and must get the same room. One
  // invitation goes out although `see` names two people, since the other one is the creator.
  const [room, again] = await Promise.all([press(), press()])
  expect(again).toBe(room)
  expect(invitations).toHaveLength(1)
  await soon(() => expect(rows()).toMatchObject([{ jid: room, name: 'Sonata-7', here: true, mine: true }]))
  await expect(cabinList.refresh()).resolves.toBeUndefined()

  await signIn(boris)
  // Before the invitation is handled the guest sees the cabin under a general name. The invitation
  // brings the real one.
  await soon(() => expect(rows()).toMatchObject([{ jid: room, name: 'Каюта', here: false }]))
  await handleEncryptedRoomInvite(invitations[0]!, anna.jid, boris.jid)
  await soon(() => expect(rows()).toMatchObject([{ name: 'Sonata-7', occupants: 1 }]))
  // The second tap finds the first entry still in the map of `join` and gets the same promise, so
  // both are true.
  const taps = [cabinList.join(room!, yes), cabinList.join(room!, yes)]
  await Promise.resolve()
  expect(rows()[0]!.joining).toBe(true)
  expect(await Promise.all(taps)).toEqual([true, true])
  expect(useCabinSnapshot.getState().current).toBe(room)

  const annas = await connectPeer(anna)
  // The device is signed in as the guest by now, so the owner acts through a connection of her
  // own.
  await annas.client.iqCaller.set(membership(boris, 'none'), room!)
  await soon(() => expect(toasts()).toContain('Вас убрали из каюты «Sonata-7»'))
  await soon(() => expect(useCabinSnapshot.getState()).toMatchObject({ rows: [], current: null }))
  // The refusal of the cabin is told in a toast and gives false. It does not reject.
  expect(await cabinList.join(room!, yes)).toBe(false)
  expect(toasts().at(-1)).toMatch(/вас не звали$/)
  expect(useCabinSnapshot.getState().current).toBeNull()

  await annas.client.iqCaller.set(membership(boris, 'member'), room!)
  // The same invitation with an `issuedAt` just past the present, so it is newer than the one
  // handled above.
  const later = invitations[0]!.replace(/"issuedAt":\d+/, `"issuedAt":${Date.now() + 1}`)
  await handleEncryptedRoomInvite(later, anna.jid, boris.jid)
  await soon(() => expect(rows()).toMatchObject([{ name: 'Sonata-7', occupants: 1 }]))
  expect(await cabinList.join(room!, yes)).toBe(true)

  // Who turns around at the door stays outside until he comes again.
  await cabinList.declineEntry(room!)
  // `declineEntry` has closed the door for refreshes, so the row stays but nobody is counted in a
  // room that wasn't entered. The next `join` opens the door again.
  await cabinList.refresh()
  await soon(() => expect(useCabinSnapshot.getState()).toMatchObject({ rows: [{ occupants: 0 }], current: null }))
  expect(await cabinList.join(room!, yes)).toBe(true)
})

test('a cabin with a PIN asks for it, and no refresh fails over it', async () => {
  const [anna, boris] = (await makePeople('anna', 'boris')) as [Person, Person]
  await signIn(anna)
  const room = await createMusicRoom('Соната')
  await getXmpp()!.iqCaller.set(membership(boris, 'member'), room)
  const field = (name: string, value: string) => xml('field', { var: name }, xml('value', {}, value))
  const kind = field('FORM_TYPE', 'http://jabber.org/protocol/muc#roomconfig')
  const form = xml('x', { xmlns: NS.DATA_FORMS, type: 'submit' }, kind, field('muc#roomconfig_roomsecret', '1234'))
  // createMusicRoom got only a name, so the PIN is set here straight in the room's configuration.
  await getXmpp()!.iqCaller.set(xml('query', { xmlns: NS.MUC_OWNER }, form), room)

  testCabinSession()
  watchCabins()
  await signIn(boris)
  await upsertBookmark(room, 'Каюта', true)
  await cabinList.refresh()
  await soon(() => expect(rows()).toMatchObject([{ jid: room, name: 'Каюта' }]))
  // No PIN is known on this device yet: the cabin refuses, `join` opens the prompt and gives false
  // at once, without waiting for an answer.
  expect(await cabinList.join(room, yes)).toBe(false)
  const prompt = () => usePromptDialog.getState()!
  expect(prompt().title).toBe('Пинкод каюты «Каюта»')
  // Two digits fail the check for four, so a toast comes and the prompt opens anew. That is why
  // `prompt()` reads the store each time.
  prompt().onSubmit('12')
  expect(toasts().at(-1)).toBe('Пинкод – 4 цифры')
  prompt().onSubmit('1234')
  await soon(() => expect(rows()).toMatchObject([{ here: true }]))
  // Occupants are counted only in a room that was joined, so 1 after a new sign-in means the cabin
  // was entered without another question.
  await signIn(boris)
  await soon(() => expect(rows()).toMatchObject([{ jid: room, occupants: 1 }]))
})

test('a removed cabin is gone for good, and going in by mistake does not bring it back', async () => {
  const [anna] = (await makePeople('anna', 'boris')) as [Person]
  const { say } = testCabinSession()
  watchCabins()
  await signIn(anna)
  const room = (await cabinList.create('Соната', { pin: '4729' }))!
  expect(await cabinList.remove(room, yes)).toBe(true)
  expect(toasts()).toEqual(['Каюта удалена'])
  expect(await mucRoomExists(room)).toBe(false)
  await cabinList.refresh()
  expect(rows()).toEqual([])

  const second = (await cabinList.create('Вторая', { pin: '4729' }))!
  const annas = await connectPeer(anna)
  // The refresh lets the list know the second cabin as one of the user's, which `join` notes
  // before it asks anything. Without that it would not look for the cabin in the service's list
  // afterwards.
  await cabinList.refresh()
  await cabinSession.close()
  // A question on leaving makes `join` call the asker, and the asker destroys the room in the
  // middle of the entry. The access check that follows finds it no longer listed.
  plug(cabinSession.leaveQuestion, () => 'Выйти?')
  const entry = cabinList.join(second, async () => {
    await annas.client.iqCaller.set(xml('query', { xmlns: NS.MUC_OWNER }, xml('destroy')), second)
    await soon(() => expect(toasts()).toContain('Каюту «Вторая» удалили'))
    return true
  })
  await expect(entry).rejects.toThrow('Каюта больше не доступна')
  // A bookmark alone must not bring a destroyed cabin back into the rows.
  await upsertBookmark(second, 'Каюта', true)
  await cabinList.refresh()
  expect(rows()).toEqual([])
  await expect(cabinList.remove(second, yes)).rejects.toThrow('Удалить каюту может её создатель')

  const removed = musicRoomJidFor()
  say({ room: removed, roomName: 'Третья' }) // his line broke there, and is back
  // Joining a MUC room that doesn't exist creates it, so this entry by mistake has to be followed
  // by the removal awaited below.
  await joinMusicRoomMuc(removed).catch(() => {}) // it may be gone again already
  await soon(() => expect(mucRoomExists(removed)).resolves.toBe(false))
  await soon(() => expect(rows()).toEqual([]))
  expect(toasts().at(-1)).toContain('больше нет')
})

test('the cabins of circles come and go with their members', async () => {
  const [anna, boris] = (await makePeople('anna', 'boris')) as [Person, Person]
  testCabinSession()
  watchCabins()
  await signIn(anna)
  const circle = `Экипаж-${anna.name}`
  await control('circle', `${circle} ${anna.name} ${boris.name}`)
  await soon(() => expect(rows()).toMatchObject([{ name: circle }]))
  const { jid } = rows()[0]!
  expect(await cabinList.join(jid, yes)).toBe(true)
  await expect(cabinList.remove(jid, yes)).rejects.toThrow('Доступ к каюте круга меняется в админке')
  // The circle is set again without the first member, which must take the cabin from her rows and
  // close it, though she is inside.
  await control('circle', `${circle} ${boris.name}`)
  await soon(() => expect(useCabinSnapshot.getState()).toMatchObject({ rows: [], current: null }))
  expect(await fetchPrivateCabins()).toEqual(new Set())
})

test('who presses another cabin on his way in is not told that the first one did not open', async () => {
  const [anna] = (await makePeople('anna', 'boris')) as [Person]
  await signIn(anna)
  const [first, second] = [musicRoomJidFor(), musicRoomJidFor()]
  // Does nothing until the first cabin is being opened. From then on it rejects that opening, and
  // opening the second cabin calls it.
  let overtake = () => {}
  const open = vi.fn((room: string) =>
    room === first
      ? new Promise<void>((_resolve, reject) => (overtake = () => reject(new Error('Вход в каюту отменён'))))
      : Promise.resolve(overtake()),
  )
  plug(cabinSession.open, open)
  const entry = cabinList.join(first, yes)
  // The second press has to come after the first `open` has begun, or there would be no pending
  // opening to reject.
  await soon(() => expect(open).toHaveBeenCalledOnce())
  expect(await cabinList.join(second, yes)).toBe(true)
  // The failure comes when the press is no longer the latest one, so `join` turns it into false
  // instead of rejecting.
  expect(await entry).toBe(false)
})

test('who presses a wrong cabin and at once his own again is in his own', async () => {
  const [anna] = (await makePeople('anna', 'boris')) as [Person]
  const { say } = testCabinSession()
  await signIn(anna)
  const [own, wrong] = [musicRoomJidFor(), musicRoomJidFor()]
  const opened: string[] = []
  plug(cabinSession.open, async (room) => {
    opened.push(room)
    say({ room, voice: 'on' })
  })
  const press = (...rooms: string[]) => Promise.all(rooms.map((room) => cabinList.join(room, yes)))
  // The press on the wrong cabin clears the running entries, so the third press begins a new entry
  // for the same room. The first two stop at their next check, before anything opens.
  expect(await press(own, wrong, own)).toEqual([false, false, true])
  // The own cabin is open with its voice on, so its press is true without another opening.
  expect(await press(wrong, own)).toEqual([false, true])
  const turnedAway = press(wrong)
  // `stayIn` retires the pending press, and the wrong cabin is never opened.
  await cabinList.stayIn(own)
  expect(await turnedAway).toEqual([false])
  expect(opened).toEqual([own])
  // While the session is closing, `stayIn` goes through `join`, which opens the own cabin a second
  // time.
  plug(cabinSession.isClosing, () => true) // the wrong one has begun to open
  await cabinList.stayIn(own)
  expect(opened).toEqual([own, own])
})

test('a cabin that he was put out of stays gone, though a refresh had just read of it', async () => {
  const [anna] = (await makePeople('anna', 'boris')) as [Person]
  testCabinSession()
  watchCabins()
  await signIn(anna)
  const room = (await cabinList.create('Соната', { pin: '4729' }))!
  await cabinSession.close()
  noteRefused(getXmpp()!, room)
  // The refresh starts first and may have read the cabin before it is forgotten. `forgetCabin`
  // drops it once more at its end, so the order of answers doesn't matter.
  await Promise.all([cabinList.refresh(), forgetCabin(room)])
  expect(rows()).toEqual([])
})

test('a line that breaks once the cabin is made does not ask for a second one', async () => {
  const [anna] = (await makePeople('anna', 'boris')) as [Person]
  testCabinSession()
  watchCabins()
  await signIn(anna)
  // Only the opening fails. `create` still resolves with the room, and the row stands there as a
  // cabin that isn't open.
  plug(cabinSession.open, () => Promise.reject(new Error('Нет связи')))
  const room = await cabinList.create('Соната', { pin: '4729' })
  expect(toasts().at(-1)).toContain('Каюта «Соната» создана')
  await soon(() => expect(rows()).toMatchObject([{ jid: room, name: 'Соната', here: false }]))
})
