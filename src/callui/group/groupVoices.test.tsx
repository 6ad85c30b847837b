import { act } from 'react'
import { describe, expect, test, vi } from 'vitest'
import { roomCallManager } from '@/cabinmedia/voice/roomCallManager'
import { VoiceOwnerTimeout } from '@/calls/voice/voiceOwnership'
import { enterGroupCall, playVoices, WISH_MS } from '@/callui/group/followGroupCall'
import { JoinGroupCall } from '@/callui/group/JoinGroupCall'
import { useGroupCall } from '@/callui/group/groupCallView'
import { GroupCallCard } from '@/callui/group/GroupCallCard'
import { type GroupCallPerson, groupCallPeople } from '@/callui/group/groupCallPeople'
import { toastRoot } from '@/core/notify/toast'
import { observableStore } from '@/core/observableStore'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { wait } from '@/core/wait'
import { rememberDeviceIds } from '@/crypto/manager/deviceLists'
import { refuseInRoom } from '@/crypto/trust/roomPeople'
import { addRoomRecipient } from '@/crypto/trust/roomRecipients'
import { mount, send } from '@/look/testing/mount'

test('a member whose connection was made anew is heard with his new voice; whoever left, no more', () => {
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockResolvedValue()
  const peer = (nick: string) => ({ nick, state: 'active' as const, stream: new MediaStream() })
  const heard = () => [...document.querySelectorAll('audio')].map(({ srcObject }) => srcObject)
  const [boris, vera, borisAgain] = [peer('Борис'), peer('Вера'), peer('Борис')]
  playVoices([boris, vera])
  expect(heard()).toEqual([boris.stream, vera.stream])
  playVoices([borisAgain])
  expect(heard()).toEqual([borisAgain.stream])
  playVoices([])
  expect(heard()).toEqual([])
})

test('somebody who is new, or has a new device, isn’t just out of reach: the list says what he waits for', () => {
  const jid = 'boris@kavinta.test'
  rememberDeviceIds(jid, [1, 2])
  useSettings.getState().patch({ omemoDeviceTrust: { [`roster:${jid}:1`]: 'blind' } })
  const room = 'group@kavinta.test'
  const peer = { nick: 'Борис', state: 'failed' as const, stream: new MediaStream() }
  const contact = { jid: room, name: 'Поход', kind: 'group' as const, mucOccupantJids: { Борис: `${jid}/a` } }
  const own = 'anna@kavinta.test'
  const boris = () => groupCallPeople({ room, myNick: 'Анна', micOn: true, peers: [peer] }, [contact], own, 1)[1]
  expect(boris()).toMatchObject({ jid, line: 'Ждёт вашего разрешения', waits: 'undecided' })
  addRoomRecipient(own, room, jid)
  expect(boris()).toMatchObject({ line: 'Новое устройство: сверьте отпечаток', waits: 'unconfirmed' })
  refuseInRoom(own, room, [jid])
  expect(boris()).toMatchObject({ line: 'Вы не разрешили связь', waits: 'refused' })
  useSettings.getState().patch({ omemoDeviceTrust: {} })
})

test('whoever waits for a decision stands first in a call’s list, and no button moves under a finger', () => {
  const useWaits = observableStore<Record<string, GroupCallPerson['waits']>>(() => ({ Анна: undefined }))
  const doNothing = () => {}
  const buttons = { toggleReport: doNothing, minimize: doNothing, callIn: doNothing, leave: doNothing }
  const Card = () => {
    const people = Object.entries(useWaits()).map(([id, waits]) => ({
      id,
      name: id,
      jid: '',
      line: '',
      failed: false,
      waits,
    }))
    return <GroupCallCard name="Поход" room="" people={people} reportOpen={false} act={buttons} voice={null} />
  }
  const unmount = mount(<Card />)
  const listAfter = (news: Record<string, GroupCallPerson['waits']>) => {
    act(() => useWaits.setState(news))
    return [...document.querySelectorAll('li b')].map(({ textContent }) => textContent).join(' ')
  }
  expect(listAfter({ Вера: 'refused', Олег: 'undecided' })).toBe('Олег Анна Вера')
  expect(listAfter({ Борис: 'unconfirmed' })).toBe('Олег Борис Анна Вера')
  expect(listAfter({ Олег: undefined })).toBe('Олег Борис Анна Вера')
  unmount()
})

test.each([
  ['not-authorized', 'Ещё не разрешили связь с вашим устройством'],
  ['service-unavailable', 'Нет связи'],
  ['Участник не завершил подключение вовремя', 'Участник не завершил подключение вовремя'],
])('whoever can’t be heard for "%s" has a reason that the user understands', (error, line) => {
  const peer = { nick: 'Борис', state: 'failed' as const, error, stream: new MediaStream() }
  const [, boris] = groupCallPeople(
    { room: 'group@kavinta.test', myNick: 'Анна', micOn: true, peers: [peer] },
    [],
    '',
    1,
  )
  expect(boris!.line).toBe(line)
})

test('whoever is called like something that every record has is only a name', () => {
  const room = 'group@kavinta.test'
  const peer = { nick: 'constructor', state: 'active' as const, stream: new MediaStream() }
  const call = { room, myNick: 'Анна', micOn: true, peers: [peer] }
  const contact = { jid: room, name: 'Поход', kind: 'group' as const, mucOccupantJids: {}, mucOccupantColors: {} }
  const [, other] = groupCallPeople(call, [contact], 'anna@kavinta.test', 1)
  expect(other).toMatchObject({ name: 'constructor', jid: '', color: undefined })
})

test.each([
  [{ cabinMicMuted: true }, ['Борис'], true],
  [{ cabinMicMuted: true }, [], false], // whoever calls the others wants to be heard
  [{ cabinPtt: true }, ['Борис'], false], // there is no button to hold
  [{}, ['Борис'], false],
])('nobody is heard by surprise in a group’s call: %o with %o in it', async (settings, callNicks, startMuted) => {
  const join = vi.spyOn(roomCallManager, 'join').mockResolvedValue()
  useSession.getState().setOnline('anna@kavinta.test/desk')
  useSession.setState({ contacts: [{ jid: 'group@kavinta.test', name: 'Поход', kind: 'group', callNicks }] })
  useSettings.getState().patch({ cabinMicMuted: false, cabinPtt: false, ...settings })
  await enterGroupCall('group@kavinta.test')
  expect(join).toHaveBeenLastCalledWith('group@kavinta.test', { startMuted })
  await enterGroupCall('group@kavinta.test', undefined, false)
  expect(join.mock.lastCall![1]).toEqual({ startMuted: true, silent: true }) // whoever comes back calls nobody
})

test('the telephone in another group’s chat ends no call of a group before a second press', async () => {
  const join = vi.spyOn(roomCallManager, 'join').mockReset().mockResolvedValue()
  useSession.getState().setOnline('anna@kavinta.test/desk')
  useGroupCall.setState({ call: { room: 'dacha@kavinta.test', myNick: 'Анна', micOn: true, peers: [] } })
  const unmount = mount(<JoinGroupCall room="group@kavinta.test" />)
  const press = (button: Element | null) => send(button!, new MouseEvent('click', { bubbles: true }))
  press(document.querySelector('[aria-label="Войти в звонок"]'))
  await vi.waitFor(() => expect(toastRoot().textContent).toContain('Групповой звонок в другом чате завершится'))
  expect(join).not.toHaveBeenCalled()
  press([...toastRoot().querySelectorAll('button')].find(({ textContent }) => textContent === 'Войти')!)
  await vi.waitFor(() => expect(join).toHaveBeenCalledOnce())
  await act(() => Promise.resolve())
  unmount()
  useGroupCall.setState({ call: null })
})

describe('a line that breaks while somebody enters a group’s call', () => {
  const room = 'group@kavinta.test'
  const session = useSession.getState()
  const backIn = async (callNicks: string[] = []) => {
    const contact = { jid: room, name: 'Поход', kind: 'group' as const, mucNick: 'Анна', mucJoined: true }
    useSession.setState({ contacts: [contact] })
    session.setOnline('anna@kavinta.test/desk')
    await wait(0) // the room hasn't answered yet
    useSession.setState({ contacts: [{ ...contact, mucOccupants: [...callNicks, 'Анна'], callNicks }] })
  }
  const join = vi.spyOn(roomCallManager, 'join')
  /** He presses the button, and the line breaks. */
  const enter = async (others: string[], wish?: AbortSignal) => {
    await backIn(others)
    join.mockReset()
    join.mockImplementationOnce(() => Promise.resolve(session.setReconnecting())).mockResolvedValue()
    const entering = enterGroupCall(room, wish)
    await vi.waitFor(() => expect(useSession.getState().conn).not.toBe('online'))
    return { entering }
  }

  test.each([[[]], [['Борис']]])('only delays him, with %o in it', async (others) => {
    const { entering } = await enter(others)
    await backIn(others)
    await entering
    expect(join).toHaveBeenCalledTimes(2)
  })

  test('is waited for also when nobody has noticed yet that it is dead', async () => {
    await backIn(['Борис'])
    join.mockReset()
    join.mockRejectedValueOnce(new VoiceOwnerTimeout()).mockResolvedValue()
    await enterGroupCall(room)
    expect(join).toHaveBeenCalledTimes(2)
  })

  test('lets him into no call that the others have left', async () => {
    const { entering } = await enter(['Борис'])
    await backIn()
    await expect(entering).rejects.toThrow('никого нет')
    expect(join).toHaveBeenCalledTimes(1)
  })

  test('lets nobody in who has given up, or whose device slept', async () => {
    const wish = new AbortController()
    const { entering } = await enter([], wish.signal)
    wish.abort()
    await backIn()
    await entering
    expect(join).toHaveBeenCalledTimes(1)

    const asleep = await enter([])
    const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + WISH_MS)
    await backIn()
    await expect(asleep.entering).rejects.toThrow('Связь прервалась')
    clock.mockRestore()
    expect(join).toHaveBeenCalledTimes(1)
  })
})
