import { afterEach, expect, test, vi } from 'vitest'
import * as rooms from '@/cabinmedia/meshDoor'
import { NO_CABIN } from '@/cabins/musicRoomSnapshot'
import { cabinSession } from '@/cabins/ports'
import * as calls from '@/calls/engineDoor'
import { newCallView, useCallView } from '@/callui/callView'
import { tellOfTalksBehindWindow } from '@/shell/duties/closedWindow'
import { isScreenShown } from '@/xmpp/ports'
import { plug } from '@/xmpp/testing/plug'

vi.mock('@/cabinmedia/meshDoor', () => ({ isRoomCameraOn: vi.fn(), isRoomMicOn: vi.fn(), voiceRoom: vi.fn() }))
vi.mock('@/calls/engineDoor', () => ({ isCallAnswered: vi.fn(), isCallMicOn: vi.fn(), onCallChange: vi.fn() }))

afterEach(() => {
  delete window.tremzorchat
  useCallView.setState(newCallView())
})

const END = 'Чтобы закончить, откройте Tremzor.'
const call = { id: 'c1', peerJid: 'boris@kavinta.test', direction: 'outgoing', media: ['audio'], startedAt: 0 } as const

test('whoever closes the window learns that others still hear or see him', () => {
  const notices: string[][] = []
  let shellSays = (_mode: string) => {}
  window.tremzorchat = {
    platform: 'win32',
    notifyShow: ({ title, body }) => (notices.push([title, body]), Promise.resolve({ ok: true })),
    onWindowMode: (listener) => ((shellSays = listener), () => {}),
  }
  tellOfTalksBehindWindow()
  const close = () => {
    notices.length = 0
    for (const mode of ['minimized', 'shown', 'hidden']) shellSays(mode)
    return notices
  }
  useCallView.setState({ call: { ...call, state: 'ended' }, camOn: true })
  expect(close()).toEqual([]) // it is over

  vi.mocked(calls.isCallAnswered).mockReturnValue(true)
  vi.mocked(calls.isCallMicOn).mockReturnValue(true)
  const callChanges = vi.mocked(calls.onCallChange).mock.calls[0]![0]
  for (const _ of ['answered', 'active']) callChanges()
  expect(notices).toHaveLength(1) // whom he rang before he closed it hears him now
  expect(close()).toEqual([['Разговор продолжается: вас видно и слышно', `boris · ${END}`]])
  const hideName = isScreenShown.connect(() => true)
  expect(close()).toEqual([['Разговор продолжается: вас видно и слышно, виден ваш экран', END]])
  hideName()

  vi.mocked(calls.isCallAnswered).mockReturnValue(false)
  vi.mocked(calls.isCallMicOn).mockReturnValue(false)
  vi.mocked(rooms.voiceRoom).mockReturnValue('family@groups.kavinta.test')
  expect(close()).toEqual([]) // he only listens
  vi.mocked(rooms.isRoomMicOn).mockReturnValue(true)
  expect(close()).toEqual([['Разговор продолжается: вас слышно', `family · ${END}`]])
  const cabin = { ...NO_CABIN, room: 'music-1@groups.kavinta.test', roomName: 'Кухня' }
  vi.mocked(rooms.voiceRoom).mockReturnValue(cabin.room)
  plug(cabinSession.snapshot, () => cabin)
  expect(close()).toEqual([['Разговор продолжается: вас слышно', `Кухня · ${END}`]])
})
