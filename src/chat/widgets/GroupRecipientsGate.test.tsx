import { act } from 'react'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { holdForNewcomers } from '@/chat/drafts/heldForNewcomers'
import { letGo } from '@/chat/drafts/heldForNewcomers'
import { answerLeaves } from '@/chat/drafts/replyDraft'
import { GroupRecipientsGate } from '@/chat/widgets/GroupRecipientsGate'
import { useSession } from '@/core/session/sessionStore'
import { rememberDeviceIds } from '@/crypto/manager/deviceLists'
import { meetInRoom } from '@/crypto/trust/roomPeople'
import { loadRoomRecipients, saveRoomRecipients } from '@/crypto/trust/roomRecipients'
import { button, mount, press as key, send } from '@/look/testing/mount'
import { resetGeoSession, startGeoSession } from '@/media/location/geoLink'
import { changeGeoSession } from '@/media/location/geoSession'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'
import { awaitsReview } from '@/xmpp/rooms/roomReview'

const anna = 'anna@kavinta.test'
const room = 'dacha@groups.kavinta.test'

let unmount: () => void
beforeEach(() => {
  localStorage.clear()
  useSession.getState().setOnline(anna)
  useSession.getState().setContacts([
    { jid: room, name: 'Дача', kind: 'group', mamLoaded: true, mucJoined: true },
    { jid: 'boris@kavinta.test', name: 'Боря' },
  ])
  useSession.getState().setActive(room)
  unmount = mount(<GroupRecipientsGate account={anna} room={room} groupName="Дача" />)
})
afterEach(() => {
  unmount()
  useSession.getState().reset()
})

beforeEach(() => answerLeaves.subscribe(holdForNewcomers))
beforeEach(() => {
  const clock = vi.spyOn(performance, 'now').mockReturnValue(-10_000) // nobody has touched anything for a while
  key('Shift')
  clock.mockRestore()
})

const members = (...names: string[]) =>
  act(() =>
    useSession.getState().setMucMembers(
      room,
      [anna, ...names.map((name) => `${name}@kavinta.test`)].map((jid) => ({ jid, affiliation: 'member' })),
    ),
  )
const press = (text: string) => send(button(text)!, new MouseEvent('click', { bubbles: true }))
const dialog = () => document.querySelector('[role=dialog]')?.textContent

test('approves exactly the people whom the user saw', () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  members('boris')
  expect(dialog()).toContain('БоряЖдёт разрешенияboris@kavinta.test · не в сети')
  members('boris', 'clara')
  press('Разрешить всем')
  expect(loadRoomRecipients(anna, room)).toEqual([])
  expect(dialog()).toContain('Состав группы изменился. Проверьте новый список.')
  expect(dialog()).toContain('clara')
  vi.advanceTimersByTime(600)
  press('Разрешить всем') // of impatient hands: nobody has read the new list yet
  expect(loadRoomRecipients(anna, room)).toEqual([])
  vi.advanceTimersByTime(600)
  press('Разрешить всем')
  expect(loadRoomRecipients(anna, room)).toEqual(['boris@kavinta.test', 'clara@kavinta.test'])
  expect(dialog()).toBeUndefined()
  expect(button('Проверить участников')).toBeUndefined()
})

test('whoever shows the group his place is told that those whom he lets read see it too', () => {
  members('boris')
  expect(dialog()).not.toContain('ваше место')
  startGeoSession(room, { session: 'g1', open: false })
  onTestFinished(resetGeoSession)
  act(() => changeGeoSession({ mySharing: true }))
  expect(dialog()).toContain('Они увидят и ваше место на карте.')
})

test('one person can be let in alone, and later newcomers only show in the line', () => {
  members('boris', 'gleb')
  const boris = [...document.querySelectorAll('li')].find((row) => row.textContent.includes('Боря'))!
  send(boris.querySelector('button')!, new MouseEvent('click', { bubbles: true }))
  expect(loadRoomRecipients(anna, room)).toEqual(['boris@kavinta.test'])
  expect(dialog()).toContain('БоряРазрешено')
  expect([awaitsReview(room), awaitsReview(room, Date.now() + 60_000)]).toEqual([true, false]) // what waited, and what is new
  press('Позже')
  expect(awaitsReview(room)).toBe(false)
  members('boris', 'gleb', 'clara')
  expect(dialog()).toBeUndefined()
  expect(document.body.textContent).toContain('Вас пока не читают: clara@kavinta.test, gleb@kavinta.test')
})

test('whoever comes between two presses gets under neither of them', () => {
  members('boris', 'gleb')
  const allow = () => {
    const place = document.querySelector('li:first-child button')
    if (place) send(place, new MouseEvent('click', { bubbles: true }))
  }
  allow()
  members('adam', 'boris', 'gleb')
  allow()
  expect(loadRoomRecipients(anna, room)).toEqual(['boris@kavinta.test'])
  expect([...document.querySelectorAll('li')].map((row) => row.textContent)).toEqual([
    'БоряРазрешеноboris@kavinta.test · не в сетиРазрешитьНе разрешать',
    'gleb@kavinta.testЖдёт разрешенияне в сетиРазрешитьНе разрешать',
  ])
})

test('whoever was refused isn’t asked about again, and gets nothing when the others are allowed', () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  members('boris', 'gleb')
  const gleb = [...document.querySelectorAll('li')].find((row) => row.textContent.includes('gleb'))!
  send(gleb.querySelectorAll('button')[1]!, new MouseEvent('click', { bubbles: true }))
  press('Разрешить остальным')
  expect(document.querySelector('.composer-gate')).toBeNull()
  act(() => meetInRoom(anna, room, 'dima@kavinta.test'))
  expect(document.body.textContent).toContain('Вас пока не читают: dima@kavinta.test')
  press('Проверить участников')
  vi.advanceTimersByTime(1000)
  expect(document.querySelector('li:last-child')!.textContent).toContain('gleb@kavinta.testНе разрешено')
  press('Разрешить остальным')
  expect(loadRoomRecipients(anna, room)).toEqual(['boris@kavinta.test', 'dima@kavinta.test'])
})

test('whoever has another device reads before he allows all that it may keep somebody out', () => {
  const note = () => document.querySelector('[role=dialog] p.ui-hint')?.textContent
  members('boris', 'gleb')
  expect(note()).toBeUndefined()
  press('Позже')
  rememberDeviceIds(anna, [1, 2])
  onTestFinished(() => rememberDeviceIds(anna, [1]))
  press('Проверить участников')
  expect(note()).toBe('Отказ действует только на том устройстве, где вы отказали.')
})

test('whoever lets a newcomer in hears that he won’t read the answer that he got before', () => {
  const toasts = () => [...document.querySelectorAll('.toast-text')].map(({ textContent }) => textContent)
  const text = { id: 't1', from: anna, to: room, body: 'Дима, с тебя шарики', ts: 1, mine: true }
  members('boris')
  press('Разрешить всем')
  act(() => void useSession.getState().addMessages(room, [text]))
  members('boris', 'dima')
  press('Проверить участников')
  expect(toasts()).toEqual([])
  const afterLook = performance.now() + 2000 // sooner, a press may be for what stood there before
  const clock = vi.spyOn(performance, 'now').mockReturnValue(afterLook)
  onTestFinished(() => clock.mockRestore())
  send(document.querySelector('li button')!, new MouseEvent('click', { bubbles: true }))
  expect(toasts()).toEqual(['Написанное раньше не прочитают: dima@kavinta.test.'])
})

test('whoever has come since is asked about once before the next text, which waits for that; a smiley asks for its reader', () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance', 'setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const wait = (ms: number) => act(() => void vi.advanceTimersByTime(ms))
  const text = (name: string) => ({ id: name, from: room, to: room, body: 'Когда?', ts: 1, mine: false, mucNick: name })
  const leaves = (smileyFor?: string) => {
    key('Enter')
    const to = smileyFor && { ...text(smileyFor), authenticatedSender: `${smileyFor}@kavinta.test` }
    act(() => answerLeaves.tell(room, to || undefined))
    return Date.now()
  }
  saveRoomRecipients(anna, room, ['boris@kavinta.test'])
  members('boris')
  leaves()
  members('boris', 'dima')
  leaves('boris')
  expect(awaitsReview(room)).toBe(false)
  const writtenAt = leaves()
  expect([dialog(), awaitsReview(room, writtenAt)]).toEqual([undefined, true])
  wait(2000)
  expect([dialog(), awaitsReview(room, writtenAt)]).toEqual([expect.stringContaining('dima'), true])
  press('Позже')
  expect(awaitsReview(room, writtenAt)).toBe(false)
  leaves()
  wait(2000)
  expect([dialog(), awaitsReview(room)]).toEqual([undefined, false])
  members('boris', 'dima', 'gleb')
  leaves('gleb')
  wait(2000)
  wait(120_000) // he has left the computer
  expect([dialog(), awaitsReview(room)]).toEqual([expect.stringContaining('gleb'), false])
})

test.each([
  ['another tab at a computer lets', false, true],
  ['a pocket, where the page may fall asleep, doesn’t let', true, false],
])('%s the text wait for the question about a newcomer', (_, isPhone, waits) => {
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  vi.spyOn(window, 'matchMedia').mockReturnValue({ matches: isPhone } as MediaQueryList)
  onTestFinished(() => void vi.restoreAllMocks())
  saveRoomRecipients(anna, room, ['boris@kavinta.test'])
  members('boris', 'dima')
  act(() => answerLeaves.tell(room, undefined))
  onTestFinished(() => letGo(room))
  expect(awaitsReview(room)).toBe(waits)
})

test('a «no» by a slip at the only newcomer stays in sight, and can be mended there', () => {
  saveRoomRecipients(anna, room, ['gleb@kavinta.test'])
  members('boris', 'gleb')
  press('Проверить участников')
  press('Не разрешать')
  expect(dialog()).toContain('БоряНе разрешено')
  press('Разрешить')
  expect(loadRoomRecipients(anna, room)).toEqual(['boris@kavinta.test', 'gleb@kavinta.test'])
  expect(dialog()).toBeUndefined()
  members('boris', 'dima', 'gleb')
  press('Проверить участников')
  send(document.querySelector('li:first-child button:last-child')!, new MouseEvent('click', { bubbles: true }))
  press('Готово')
  expect(document.querySelector('.composer-gate')).toBeNull()
})

test('whoever refused everybody still finds the way to let somebody read', () => {
  members('boris')
  press('Не разрешать')
  press('Готово')
  expect(dialog()).toBeUndefined()
  press('Проверить участников')
  press('Разрешить')
  expect(loadRoomRecipients(anna, room)).toEqual(['boris@kavinta.test'])
  expect(dialog()).toBeUndefined()
})

test('the question waits for the archive, which names those who are away', () => {
  useSession.getState().setMamMeta(room, { mamLoaded: false })
  members('boris')
  expect(dialog()).toBeUndefined()
  meetInRoom(anna, room, 'dima@kavinta.test', { isOld: true })
  act(() => useSession.getState().setMamMeta(room, { mamLoaded: true }))
  expect(dialog()).toContain('dima')
})

test('in a cabin’s chat a newcomer stands in the line, and is allowed with all the others or not at all', () => {
  const cabin = 'music-1@groups.kavinta.test'
  useSession.getState().setContacts([{ jid: cabin, name: 'Каюта', mucJoined: true }])
  saveRoomRecipients(anna, cabin, ['boris@kavinta.test'])
  useSession.getState().setMucMembers(cabin, [{ jid: 'clara@kavinta.test', affiliation: 'member' }])
  const close = mount(<GroupRecipientsGate account={anna} room={cabin} groupName="Каюта" />)
  onTestFinished(close)
  expect(dialog()).toBeUndefined()
  expect(document.body.textContent).toContain('Вас пока не читают: clara@kavinta.test')
  press('Проверить участников')
  expect(dialog()).toContain('clara')
  expect(button('Разрешить')).toBeUndefined()
  press('Разрешить всем')
  expect(loadRoomRecipients(anna, cabin)).toContain('clara@kavinta.test')
})

test('asks again by itself only when other people wait', () => {
  members('boris')
  press('Позже')
  members('boris')
  expect(dialog()).toBeUndefined()
  press('Проверить участников')
  expect(dialog()).toContain('Боря')
  press('Позже')
  members('boris', 'clara')
  expect(dialog()).toContain('clara')
})

test('nobody is asked in mid-sentence, but in the next pause, and by no key that was meant for the text', () => {
  vi.useFakeTimers({ toFake: ['performance', 'setTimeout', 'clearTimeout'] })
  const field = document.body.appendChild(document.createElement('textarea'))
  onTestFinished(() => (vi.useRealTimers(), field.remove()))
  const wait = (ms: number) => act(() => void vi.advanceTimersByTime(ms))
  field.focus()
  field.value = 'Завтра'
  key('а')
  members('boris')
  wait(10_000) // he thinks
  expect(dialog()).toBeUndefined()
  field.value = ''
  key('Enter')
  wait(1000)
  expect(dialog()).toBeUndefined()
  wait(3000)
  expect(dialog()).toContain('Боря')
  expect(document.activeElement).toBe(field) // he writes on until he turns to it

  // "Later", before there was anything to send: now a text waits.
  press('Позже')
  act(() => useTextOutbox.setState({ stuck: { [room]: 'reader' } }))
  wait(3000)
  expect(dialog()).toContain('Боря')
  press('Позже')
  wait(60_000)
  expect(dialog()).toBeUndefined()
  expect(document.body.textContent).toContain('Сообщение ждёт: подтвердите, кто его прочтёт')
})

test('the question comes again if a press closed it that was on its way to something else, and holds what it held', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const pause = () => act(() => void vi.advanceTimersByTime(1600))
  saveRoomRecipients(anna, room, ['boris@kavinta.test'])
  members('boris', 'dima')
  key('Shift')
  act(() => answerLeaves.tell(room, undefined))
  pause()
  const around = document.querySelector('[role=dialog]')!
  send(around, new PointerEvent('pointerdown', { bubbles: true }))
  send(around, new MouseEvent('click', { bubbles: true, detail: 1 }))
  expect([dialog(), awaitsReview(room)]).toEqual([undefined, true])
  pause()
  expect([dialog(), awaitsReview(room)]).toEqual([expect.stringContaining('dima'), true])
  press('Позже')
})
