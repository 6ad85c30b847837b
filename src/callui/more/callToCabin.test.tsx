import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openCabin } from '@/cabinmedia/ports'
import { newCall } from '@/calls/lifecycle/call'
import { currentCall, endLocally, onCallEvent, setCurrentCall, setState } from '@/calls/lifecycle/currentCall'
import { addParticipant, continueInCabin, moveOf, talkOnInCabin } from '@/callui/more/callToCabin'
import { newCallView, useCallView } from '@/callui/callView'
import { type CallCabins, callCabins } from '@/callui/ports'
import { useGroupCall } from '@/callui/group/groupCallView'
import { offerWayBack } from '@/callui/more/wayBack'
import { onAnnounced } from '@/core/appBus'
import { clearToasts, toastRoot } from '@/core/notify/toast'
import { mount, press, send } from '@/look/testing/mount'
import { CallInvitePanel } from '@/callui/more/CallInvitePanel'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { setLocalJid, setXmpp } from '@/xmpp/client/sessionRuntime'
import { plug } from '@/xmpp/testing/plug'

const BORIS = 'boris@kavinta.test'
const CLARA = 'clara@kavinta.test'
const ROOM = 'music-1@groups.kavinta.test'
const OVER = 'Этот звонок уже завершён'

let done: string[]
let cabins: CallCabins

beforeEach(() => {
  done = []
  const step = (name: string) => (_room?: string, _name?: unknown, account?: unknown) => {
    done.push([name, typeof account === 'string' ? account : ''].join(' ').trim())
    return Promise.resolve()
  }
  cabins = {
    findCabinOf: () => Promise.resolve(null),
    createMusicRoom: () => Promise.resolve(ROOM),
    destroyMusicRoom: step('destroy'),
    inviteToRoom: step('invite'),
    open: step('open'),
    joinVoice: step('voice'),
    snapshot: () => ({ room: ROOM, voice: 'off' }),
  }
  plug(callCabins, () => () => Promise.resolve(cabins))
  useSession.getState().setOnline('anna@kavinta.test/a')
  setXmpp({} as XmppClient)
})
afterEach(() => {
  const call = currentCall()
  if (call) endLocally(call, 'ended')
  setXmpp(null)
  useSession.getState().reset()
})

let calls = 0

const CALL = { peerJid: BORIS, direction: 'outgoing', media: ['audio'], startedAt: 0 } as const

function talk(): string {
  const id = `c${++calls}`
  setCurrentCall(newCall({ ...CALL, id, state: 'active' }, 'initiator', `${BORIS}/b`))
  return id
}

test('a talk gets a third person, and goes on in the cabin although its call is over', async () => {
  const id = talk()
  const opened: string[] = []
  for (const event of ['tremzor-open-rooms', 'tremzor-open-cabin'] as const)
    onAnnounced(event, () => opened.push(event))
  await Promise.all([addParticipant(id, BORIS, CLARA), addParticipant(id, BORIS, 'dora@kavinta.test')])
  expect(done).toEqual([`invite ${CLARA}`, `invite ${BORIS}`])

  setState(currentCall()!, { state: 'connecting' }) // a server connection that breaks for a moment forgets nothing
  await continueInCabin(id)
  expect(moveOf(id)).toMatchObject({ cabin: ROOM, error: OVER })
  setState(currentCall()!, { state: 'active' })
  await continueInCabin(id)
  expect(currentCall()).toBeNull()
  expect(done.slice(2)).toEqual(['open', 'voice'])
  expect(opened).toEqual(['tremzor-open-rooms', 'tremzor-open-cabin'])
})

test.each(['failed', 'ended'] as const)('a call from a cabin that %s leads back there with a press', async (end) => {
  let open: string | null = ROOM
  plug(openCabin.room, () => open)
  const leave = onCallEvent((event) => event.type === 'state' && offerWayBack(event.session))
  const call = newCall({ ...CALL, id: `call-${end}`, state: 'proposing' }, 'initiator')
  setCurrentCall(call)
  open = null // a call takes its user out
  if (end === 'ended') setState(call, { state: 'active' })
  endLocally(call, end)
  leave()
  const toast = toastRoot().lastElementChild!
  expect(toast.textContent).toContain('Из-за звонка вы вышли из каюты')
  toast.querySelector<HTMLElement>('.toast-action')!.click()
  await vi.waitFor(() => expect(done).toEqual(['open', 'voice']))
})

test('the way back outlives other calls, and ends in a cabin', () => {
  let open: string | null = ROOM
  let cabinChanges = () => {}
  plug(openCabin.room, () => open)
  plug(openCabin.onChange, (listener) => {
    cabinChanges = listener
    return () => {}
  })
  const leave = onCallEvent((event) => event.type === 'state' && offerWayBack(event.session))
  const offers = () => toastRoot().querySelectorAll('.toast:not(.out) .toast-action').length
  clearToasts()
  for (const id of ['first', 'second']) {
    setCurrentCall(newCall({ ...CALL, id, state: 'proposing' }, 'initiator'))
    setState(currentCall()!, { state: 'proposing' })
    expect(offers()).toBe(0)
    open = null
    endLocally(currentCall()!, 'ended')
    expect(offers()).toBe(1)
  }
  open = 'music-2@groups.kavinta.test'
  cabinChanges()
  expect(offers()).toBe(0)
  leave()
})

test('the way back into a group’s talk ends with that talk', () => {
  const group = 'family@groups.kavinta.test'
  const talking = (...callNicks: string[]) =>
    useSession.setState({
      contacts: [
        { jid: group, name: 'Семья', kind: 'group', mucNick: 'anna', mucOccupants: ['anna', 'clara'], callNicks },
      ],
    })
  const leave = onCallEvent((event) => event.type === 'state' && offerWayBack(event.session))
  const offers = () => toastRoot().querySelectorAll('.toast:not(.out) .toast-action').length
  const callFromGroup = (id: string) => {
    clearToasts()
    useGroupCall.setState({ call: { room: group, myNick: 'anna', micOn: true, peers: [] } })
    setCurrentCall(newCall({ ...CALL, id, state: 'proposing' }, 'initiator'))
    setState(currentCall()!, { state: 'proposing' })
    useGroupCall.setState({ call: null })
    endLocally(currentCall()!, 'ended')
  }
  talking('anna', 'clara')
  callFromGroup('while-they-talk')
  expect(offers()).toBe(1)
  talking()
  expect(offers()).toBe(0)
  callFromGroup('when-all-have-left')
  expect(offers()).toBe(0)
  leave()
})

test.each<[string, (id: string) => Promise<void>, string, string[]]>([
  ['nobody else', (id) => addParticipant(id, BORIS, `${BORIS}/x`), 'В звонке может быть до 10 участников', []],
  ['oneself', (id) => addParticipant(id, BORIS, 'anna@kavinta.test'), 'Вы уже в разговоре', []],
  ['another call', () => addParticipant('old', BORIS, CLARA), OVER, []],
  [
    'a call that ends meanwhile',
    (id) => {
      cabins.inviteToRoom = () => Promise.resolve(endLocally(currentCall()!, 'ended'))
      return addParticipant(id, BORIS, CLARA)
    },
    OVER,
    ['destroy'],
  ],
])('%s: no cabin stays', async (_, add, error, steps) => {
  const id = talk()
  await add(id)
  expect([moveOf(id), moveOf('old')].map((move) => move.error)).toContain(error)
  expect(done).toEqual(steps)
})

test('when the cabin doesn’t open after the call has ended, the user reads why', async () => {
  const id = talk()
  await addParticipant(id, BORIS, CLARA)
  cabins.open = () => Promise.reject(new Error('Вас не звали'))
  await continueInCabin(id)
  expect(toastRoot().textContent).toContain('Вас не звали')
})

test('the same people talk on in the cabin of their last talk, which stays when one of them can’t be invited', async () => {
  cabins.findCabinOf = (_name, people) => Promise.resolve(people.join() === `${CLARA},${BORIS}` ? ROOM : null)
  cabins.createMusicRoom = () => Promise.reject(new Error('another one'))
  const id = talk()
  await addParticipant(id, BORIS, CLARA)
  expect(moveOf(id).cabin).toBe(ROOM)
  cabins.inviteToRoom = () => Promise.reject(new Error('Нет сети'))
  const next = talk()
  await addParticipant(next, BORIS, CLARA)
  expect(moveOf(next).error).toBe('Нет сети')
  expect(done).not.toContain('destroy')
})

test('without a line the call goes on, and when the peer ends it the cabin stays within reach', async () => {
  const id = talk()
  await addParticipant(id, BORIS, CLARA)
  useSession.setState({ conn: 'offline' })
  await continueInCabin(id)
  expect(moveOf(id)).toMatchObject({ running: false, error: 'Нет соединения с сервером' })
  expect(currentCall()?.session.state).toBe('active')

  useSession.setState({ conn: 'online' })
  useCallView.setState({ micOn: false })
  endLocally(currentCall()!, 'ended')
  useCallView.setState(newCallView()) // he has closed its report
  toastRoot().querySelector<HTMLButtonElement>('.toast:last-child .toast-action')!.click()
  await expect.poll(() => done.slice(2)).toEqual(['open', 'voice'])
  expect(useSettings.getState().cabinMicMuted).toBe(true) // he was silent in the call
})

test('who has followed the peer’s invitation talks on in the cabin when the call is over', async () => {
  talk()
  const { session } = currentCall()!
  const call = { ...session, startedAt: Date.now() - 60_000 }
  const invite = (room: string, issuedAt: number) =>
    useSession.getState().addMessage({
      id: room + issuedAt,
      from: BORIS,
      to: 'anna@kavinta.test',
      body: 'Жду',
      ts: issuedAt,
      mine: false,
      cabinInvite: { room, issuedAt },
    })
  invite(ROOM, Date.now() - 3_600_000)
  invite('music-2@groups.kavinta.test', Date.now() - 1000)
  endLocally(currentCall()!, 'ended')
  await talkOnInCabin(call)
  expect(done).toEqual([])
  expect(toastRoot().textContent).toContain('Вас зовут продолжить разговор в каюте') // he hasn't followed yet
  invite(ROOM, Date.now() - 1000)
  useSettings.getState().patch({ cabinMicMuted: true }) // of some cabin, weeks ago
  useCallView.setState({ micOn: true })
  await talkOnInCabin(call)
  expect(done).toEqual(['voice'])
  expect(useSettings.getState().cabinMicMuted).toBe(false)
})

test('a friend whose chat was deleted can come along, too', () => {
  setLocalJid('anna@kavinta.test/a')
  useSession.getState().setContacts([{ jid: CLARA, name: 'Клара', subscription: 'both' }])
  useSession.getState().removeChatLocal(CLARA)
  const unmount = mount(<CallInvitePanel callId="call-1" peer={BORIS} onClose={() => {}} />)
  expect(document.body.textContent).toContain('Клара')
  unmount()
})

test('among many people one types whom the call needs, and no letter goes to the chat below', async () => {
  const id = talk()
  const names = ['Вика', 'Клара', 'Костя', 'Лена', 'Марк', 'Нина', 'Олег']
  const people = names.map((name, at) => ({ jid: at === 1 ? CLARA : `p${at}@kavinta.test`, name }))
  useSession.getState().setContacts(people.map((person) => ({ ...person, subscription: 'both' })))
  const below = document.body.appendChild(document.createElement('textarea'))
  below.focus()
  const unmount = mount(<CallInvitePanel callId={id} peer={BORIS} onClose={() => {}} />)
  Reflect.set(HTMLInputElement.prototype, 'value', 'кла', document.activeElement)
  send(document.activeElement!, new Event('input', { bubbles: true }))
  press('Enter')
  await expect.poll(() => done).toEqual([`invite ${CLARA}`, `invite ${BORIS}`])
  unmount()
  await Promise.resolve()
  expect(document.activeElement).toBe(below)
  below.remove()
})
