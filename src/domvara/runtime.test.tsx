import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  applyChannels,
  cloneChannel,
  configureChannel,
  createChannel,
  deleteChannel,
} from '@/domvara/channels/channelActions'
import { channelHasPassword, saltedPasswordHash, setChannelPassword } from '@/domvara/channels/channelPassword'
import { leaveChannel } from '@/domvara/people/leaveChannel'
import { refreshParticipants } from '@/domvara/people/participants'
import { releaseDjSign, takeDjSign } from '@/domvara/player/djSign'
import { setSleepTimer } from '@/domvara/player/sleepTimer'
import { pressQuiz, startQuiz } from '@/domvara/player/quiz'
import { syncAudioElement } from '@/domvara/player/runPlayer'
import { playTrack } from '@/domvara/player/queueActions'
import { exchangeTimes, openMicrophone } from '@/domvara/ports'
import { sendReaction } from '@/domvara/signs/reactions'
import { assignRole } from '@/domvara/state/assignRole'
import { held } from '@/domvara/state/heldBeside'
import { registers } from '@/domvara/state/registers'
import { getShuttleState, INITIAL_SHUTTLE_STATE, setShuttleState } from '@/domvara/state/shuttleState'
import { startTalking, stopTalking } from '@/domvara/voice/transmission'

const track = (id: string, durationMs = 3000) =>
  ({ id, name: `${id}.wav`, durationMs, size: 1, addedBy: 'me', kind: 'audio' }) as const

/** A sound that plays by the clock, and is over after `length` seconds. */
function fakeAudio(length: number) {
  const audio = {
    src: '',
    paused: true,
    currentTime: 0,
    playbackRate: 1,
    volume: 1,
    muted: false,
    begun: 0,
    get ended() {
      return audio.currentTime >= length
    },
    pause: () => void (audio.paused = true),
    play() {
      if (audio.ended) audio.currentTime = 0
      audio.begun++
      audio.paused = false
      return Promise.resolve()
    },
    pass(seconds: number) {
      if (!audio.paused) audio.currentTime = Math.min(length, audio.currentTime + seconds)
      if (audio.ended) audio.paused = true
    },
  }
  held.audio = audio as unknown as HTMLAudioElement
  return audio
}

const enter = () => setShuttleState({ channelId: 'general', deviceId: 'mine' })
const hold = (...tracks: ReturnType<typeof track>[]) => {
  setShuttleState({ queue: tracks })
  for (const meta of tracks) held.localTracks.set(meta.id, { meta, url: `blob:${meta.id}`, blob: new Blob() })
}

beforeEach(() => vi.useFakeTimers({ now: 1_000_000 }))
afterEach(() => {
  leaveChannel()
  vi.useRealTimers()
  setShuttleState(INITIAL_SHUTTLE_STATE)
  held.localTracks.clear()
  held.audio = held.microphone = null
})

test('asleep: nothing opens, and a change that cannot be stored stays', async () => {
  expect(takeDjSign()).toEqual({ ok: false, message: 'Runtime Domvara не активен.' })
  expect(sendReaction('x')).toMatchObject({ ok: false })
  expect(await createChannel('  Кино ', 'watch')).toMatchObject({
    ok: false,
    message: expect.stringContaining('создана'),
  })
  expect(getShuttleState().channels.map(({ name }) => name)).toEqual([
    'Общий',
    'Музыка вместе',
    'Игры',
    'Семья',
    'Кино',
  ])
})

test('channels keep their limits, and the built-in ones their names', async () => {
  applyChannels({ ...registers.channels, value: [] })
  await createChannel('Кино', 'watch')
  const { id } = getShuttleState().channels.at(-1)!
  await configureChannel(id, { limit: 150.4, name: ' ' })
  expect(getShuttleState().channels.at(-1)).toMatchObject({ limit: 99, name: 'Кино' })
  expect(await configureChannel('general', { name: 'Зал' })).toMatchObject({
    message: expect.stringContaining('Готовые'),
  })
  expect(await configureChannel('games', { status: ' шахматы ' })).toEqual({ ok: true })
  expect(getShuttleState().channels[2]!.status).toBe('шахматы')
  await deleteChannel('games')
  expect(getShuttleState().channels[2]!.status).toBe('')
  for (let n = 0; n < 19; n++) expect(await cloneChannel('music')).toEqual({ ok: true })
  expect(await cloneChannel('music')).toMatchObject({ message: 'Не больше 20 своих кают.' })

  // Another device deletes the channel in which the user talks.
  setShuttleState({ channelId: id })
  applyChannels({ rev: 99, at: 0, by: 'other', value: [] })
  expect(getShuttleState().channelId).toBeNull()
})

test('a password is a salted hash, and runs out', async () => {
  enter()
  expect(await setChannelPassword('', '24h')).toMatchObject({ message: 'Пароль не может быть пустым' })
  await setChannelPassword('секрет', '24h')
  const { hash, salt } = registers.passwords.value.get('general')!
  expect(hash).toBe(await saltedPasswordHash(salt, 'секрет'))
  expect(JSON.stringify([...getShuttleState().passwords])).not.toContain(hash)
  expect(channelHasPassword('general')).toBe(true)
  vi.advanceTimersByTime(24 * 3_600_000)
  expect(channelHasPassword('general')).toBe(false)
})

test('whoever gives the first role owns the household', async () => {
  enter()
  await assignRole('theirs', 'child')
  expect([...getShuttleState().roles]).toEqual([
    ['mine', 'owner'],
    ['theirs', 'child'],
  ])
  expect(await assignRole('mine', 'adult')).toMatchObject({ message: 'Владелец не может снять с себя роль.' })
})

test('whoever lets go before the microphone is open is not heard', async () => {
  enter()
  const voice = { enabled: false }
  const stop = vi.fn()
  const opened = vi.fn()
  const undo = openMicrophone.connect(async () => {
    opened()
    await new Promise((resolve) => setTimeout(resolve, 1000))
    held.microphone = { stream: { getAudioTracks: () => [voice] } as unknown as MediaStream, stop }
    return { ok: true }
  })
  const pressed = startTalking()
  stopTalking()
  void startTalking() // pressed again, as people do when nothing happens: still one device
  stopTalking()
  await vi.advanceTimersByTimeAsync(1000)
  await pressed
  expect(opened).toHaveBeenCalledOnce()
  expect([voice.enabled, getShuttleState().mic]).toEqual([false, 'idle'])
  await startTalking()
  expect([voice.enabled, getShuttleState().mic]).toEqual([true, 'talking'])

  held.microphone = null
  const late = startTalking()
  leaveChannel()
  await vi.advanceTimersByTimeAsync(1000)
  await late
  expect(stop).toHaveBeenCalled()
  expect(held.microphone).toBeNull()
  undo()
})

test('a sound shorter than its stated length ends once, and the next track begins', async () => {
  enter()
  hold(track('a', 60_000), track('b'))
  takeDjSign()
  playTrack('a')
  const audio = fakeAudio(2)
  const pass = async (seconds: number) => {
    for (let quarter = 0; quarter < seconds * 4; quarter++) {
      await vi.advanceTimersByTimeAsync(250)
      audio.pass(0.25)
      syncAudioElement()
    }
  }
  await pass(4)
  expect(audio.begun).toBe(1)
  expect(getShuttleState().playback.trackId).toBe('b')

  // Without any sound of his own the DJ still gets to the end.
  held.audio = null
  await pass(6)
  expect(getShuttleState().playback.trackId).toBeNull()
})

test('the quiz is decided once, and the sleep timer lets the music fade', async () => {
  enter()
  hold(track('a', 60_000))
  takeDjSign()
  expect(startQuiz()).toEqual({ ok: true })
  expect(pressQuiz()).toMatchObject({ message: 'Ещё не началось.' })
  await vi.advanceTimersByTimeAsync(2000)
  expect(pressQuiz()).toEqual({ ok: true })
  await vi.advanceTimersByTimeAsync(6000)
  syncAudioElement()
  expect(getShuttleState()).toMatchObject({
    quiz: { result: { winner: 'Гость', title: 'a.wav' } },
    playback: { paused: true },
  })

  startQuiz()
  releaseDjSign()
  expect(getShuttleState().quiz).toBeNull() // without a DJ nobody would decide it
  takeDjSign()

  playTrack('a')
  setSleepTimer(1)
  const audio = fakeAudio(600)
  await vi.advanceTimersByTimeAsync(45_000)
  syncAudioElement()
  expect(audio.volume).toBeCloseTo(0.5, 1)
  await vi.advanceTimersByTimeAsync(15_000)
  syncAudioElement()
  expect(getShuttleState()).toMatchObject({
    sleep: null,
    playback: { paused: true },
    notice: 'Таймер сна: музыка остановлена у всех.',
  })
})

test('the DJ counts as lost after ten seconds of silence; whoever comes back compares the clocks anew', async () => {
  const exchange = vi.fn()
  const undo = exchangeTimes.connect(exchange)
  const meet = () => {
    enter()
    const person = { peerId: 'dj', deviceId: 'd', name: 'Вера', onAir: false, screen: false, deafened: false }
    held.remoteParticipants.set('dj', { ...person, lastSeen: Date.now(), self: false })
  }
  const { applyPlayback } = await import('@/domvara/player/runPlayer')
  const hear = () => applyPlayback({ ...getShuttleState().playback, djId: 'dj' })
  meet()
  hear()
  await vi.advanceTimersByTimeAsync(8 * 400)
  expect(exchange).toHaveBeenCalledTimes(8)
  await vi.advanceTimersByTimeAsync(4999)
  expect(exchange).toHaveBeenCalledTimes(8)
  await vi.advanceTimersByTimeAsync(1801)
  refreshParticipants()
  expect(getShuttleState().djLost).toBe(false)
  await vi.advanceTimersByTimeAsync(1)
  refreshParticipants()
  expect(getShuttleState().djLost).toBe(true)

  leaveChannel()
  exchange.mockClear()
  meet()
  hear()
  await vi.advanceTimersByTimeAsync(400)
  expect(exchange).toHaveBeenCalledOnce()
  undo()
})
