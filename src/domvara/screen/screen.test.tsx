import { act } from 'react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { personTags } from '@/domvara/cards/PersonRow'
import { DEFAULT_PERSON_SETTINGS } from '@/domvara/people/personSettings'
import { refreshParticipants } from '@/domvara/people/participants'
import { exchangeTimes, joinChannel, openMicrophone } from '@/domvara/ports'
import { ShuttleScreen } from '@/domvara/screen/ShuttleScreen'
import { held } from '@/domvara/state/heldBeside'
import type { ShuttleState } from '@/domvara/state/records'
import { registers } from '@/domvara/state/registers'
import { getShuttleState, INITIAL_SHUTTLE_STATE, setShuttleState } from '@/domvara/state/shuttleState'
import { DONE } from '@/domvara/state/shuttleResult'
import { button, mount, send } from '@/look/testing/mount'

let unmount = () => {}
const unplug: (() => void)[] = []

beforeEach(() => {
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 5, 12) })
  localStorage.clear()
})
afterEach(() => {
  unmount()
  for (const pull of unplug.splice(0)) pull()
  Object.assign(held, { microphone: null, onAir: false, wantsToTalk: false, localTracks: new Map() })
  vi.useRealTimers()
})

function open(state: Partial<ShuttleState> = {}): void {
  setShuttleState({ ...INITIAL_SHUTTLE_STATE, active: true, deviceId: 'mine', ...state })
  unmount = mount(<ShuttleScreen />)
}
const change = (state: Partial<ShuttleState>) => act(() => setShuttleState(state))
const shown = () => document.body.textContent
const labelled = <T extends Element = HTMLElement>(label: string) =>
  document.querySelector<T>(`[aria-label="${label}"]`)!
const press = (element: Element | undefined) => act(async () => (element as HTMLElement).click())
const rowOf = (name: string) => labelled(`Меню каюты ${name}`).parentElement!.querySelector('button')!
const enter = (field: HTMLInputElement, text: string) => {
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, text)
  send(field, new Event('input', { bubbles: true }))
}
const fieldNamed = (label: string) =>
  [...document.querySelectorAll('label')].find(({ textContent }) => textContent === label)!.control as HTMLInputElement

it('shows nothing of the rooms while they sleep', () => {
  open({ active: false })
  expect(shown()).toContain('Шаттл не запущен')
  expect(labelled('Каюты')).toBeNull()
})

it('asks for a password that is valid, and forgets one that ran out', async () => {
  const joined = vi.fn(() => Promise.resolve(DONE))
  unplug.push(joinChannel.connect(joined))
  const expiresAt = Date.now() + 60_000
  registers.passwords.value = new Map([['games', { hash: '', salt: '', setAt: 0, expiresAt, setBy: 'Боря' }]])
  open({ passwords: new Map([['games', { expiresAt, setBy: 'Боря' }]]) })
  expect(rowOf('Игры').textContent).toContain('пароль')

  await press(rowOf('Игры'))
  expect(joined).not.toHaveBeenCalled()
  expect(button('Войти')!.disabled).toBe(true)
  enter(fieldNamed('Пароль'), ' 1 ')
  await press(button('Войти'))
  expect(joined).toHaveBeenCalledWith('games', ' 1 ')
  expect(button('Войти')).toBeUndefined()

  change({ channelId: 'games' })
  expect(shown()).toContain('поставил Боря')
  act(() => void vi.advanceTimersByTime(70_000))
  expect(rowOf('Игры').textContent).not.toContain('пароль')
  expect(shown()).not.toContain('поставил Боря')
  expect(button('Поставить')).toBeDefined()
})

function withMicrophone() {
  const track = { enabled: false }
  const stream = { getAudioTracks: () => [track] } as unknown as MediaStream
  const opened = vi.fn(() => {
    held.microphone = { stream, stop: () => (track.enabled = false) }
    return Promise.resolve(DONE)
  })
  unplug.push(openMicrophone.connect(opened))
  open({ channelId: 'general' })
  act(refreshParticipants)
  return track
}

it('is silent once the talk button is let go, by whatever way', async () => {
  const track = withMicrophone()
  const key = (type: string, repeat = false) => new KeyboardEvent(type, { key: ' ', repeat, bubbles: true })
  const ways: [Event, Event][] = [
    [new PointerEvent('pointerdown', { bubbles: true }), new PointerEvent('pointerup', { bubbles: true })],
    [new PointerEvent('pointerdown', { bubbles: true }), new PointerEvent('pointercancel', { bubbles: true })],
    [key('keydown'), key('keyup')],
    [key('keydown'), new FocusEvent('focusout', { bubbles: true })], // the window loses the focus
  ]
  for (const [down, up] of ways) {
    const talk = button('Зажмите, чтобы говорить')!
    await act(async () => talk.dispatchEvent(down))
    expect([track.enabled, talk.textContent], up.type).toEqual([true, 'Говорите…'])
    send(talk, up)
    expect([track.enabled, talk.textContent], up.type).toEqual([false, 'Зажмите, чтобы говорить'])
  }
  await act(async () => button('Зажмите, чтобы говорить')!.dispatchEvent(ways[0]![0]))
  expect(track.enabled).toBe(true)
  unmount() // another screen opens under the finger
  expect(track.enabled).toBe(false)
})

it('switches an open microphone on, off and on again', async () => {
  const track = withMicrophone()
  const openMic = [...document.querySelectorAll('label')].find((label) =>
    label.textContent.startsWith('Открытый микрофон'),
  )!
  await press(openMic.querySelector('input')!)
  for (const [words, on] of [
    ['Включить микрофон', true],
    ['Выключить микрофон', false],
    ['Включить микрофон', true],
  ] as const) {
    await press(button(words))
    expect(track.enabled).toBe(on)
  }
  await press(openMic.querySelector('input')!)
  expect(track.enabled).toBe(false) // back to push-to-talk
})

it('seeks when the dragged slider is released, not on its way', () => {
  const track = { id: 't', name: 't.wav', durationMs: 60_000, size: 1, addedBy: 'me', kind: 'audio' } as const
  const { selfId, playback } = INITIAL_SHUTTLE_STATE
  const exchanged = vi.fn()
  unplug.push(exchangeTimes.connect(exchanged))
  open({ channelId: 'general', queue: [track], playback: { ...playback, djId: selfId, trackId: 't' } })
  act(refreshParticipants)
  const slider = labelled<HTMLInputElement>('Позиция трека')
  for (const place of ['10000', '20000']) enter(slider, place)
  expect(getShuttleState().playback.positionMs).toBe(0)
  expect(shown()).toContain('0:20 / 1:00')
  send(slider, new Event('change', { bubbles: true }))
  expect(getShuttleState().playback.positionMs).toBe(20_000)
  expect(shown()).toContain('0:20 / 1:00') // it stays there, though the track is paused
})

it('follows the chat when the oldest message makes room', () => {
  const message = (id: number) =>
    ({ id: `${id}`, from: 'b', deviceId: 'b', name: 'Боря', text: `№ ${id}`, at: id, replyTo: null }) as const
  const chat = Array.from({ length: 200 }, (_, id) => message(id))
  open({ channelId: 'general', chat })
  const list = labelled('Сообщения')
  Object.defineProperty(list, 'scrollHeight', { value: 5000 })
  list.scrollTop = 0
  change({ chat: [...chat.slice(1), message(200)] })
  expect(list.scrollTop).toBe(5000)
})

it('keeps each reaction in its column while older ones go', () => {
  const reactions = ['a', 'b', 'c', 'd'].map((id) => ({ id, emoji: id, name: 'Боря', at: 0 }))
  open({ channelId: 'general', reactions })
  const columns = () => [...document.querySelectorAll<HTMLElement>('.household-float')].map(({ style }) => style.left)
  expect(columns()).toEqual(['10%', '47%', '14%', '51%'])
  change({ reactions: reactions.slice(2) })
  expect(columns()).toEqual(['14%', '51%'])
})

it('tells what a person is doing', () => {
  const person = { peerId: 'b', deviceId: 'b', name: 'Боря', lastSeen: 0, self: false }
  const quiet = { ...person, onAir: false, screen: false, deafened: false }
  const peer = { micOn: false, cameraOn: true, screenOn: false }
  const settings = DEFAULT_PERSON_SETTINGS
  const none = { hasSign: false, connected: false, settings }
  expect(personTags(quiet, none)).toEqual([])
  expect(personTags(quiet, { ...none, peer })).toEqual(['камера'])
  expect(personTags(quiet, { ...none, connected: true, peer })).toEqual(['микрофон выкл.', 'камера'])
  expect(
    personTags(
      { ...quiet, onAir: true, screen: true, deafened: true },
      { ...none, hasSign: true, connected: true, peer },
    ),
  ).toEqual(['тремзор', 'в эфире', 'камера', 'экран', 'не слышит'])
  expect(personTags(quiet, { ...none, settings: { ...settings, volume: 150 } })).toEqual(['громкость 150%'])
  expect(personTags(quiet, { ...none, settings: { ...settings, volume: 150, muted: true } })).toEqual([
    'заглушён для вас',
  ])
})
