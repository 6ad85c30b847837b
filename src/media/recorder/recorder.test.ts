import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { showToast } from '@/core/notify/toast'
import { areOthersHeard, interruptRecordings, isOverheard, isRecording } from '@/core/recordings'
import { cameraErrorText } from '@/media/recorder/cameraErrorText'
import type { ZoomRange } from '@/media/recorder/cameraFeatures'
import { createNoteCamera } from '@/media/recorder/noteCamera'
import { createNoteRecording } from '@/media/recorder/noteRecording'
import { stageGestures } from '@/media/recorder/stageGestures'

vi.mock('@/core/notify/toast')

/** Gives out a slice of two bytes for every slice of time. */
class FakeRecorder extends EventTarget {
  static isTypeSupported = (type: string) => type.startsWith('video/mp4')
  static last: FakeRecorder
  state = 'inactive'
  mimeType: string
  stream: MediaStream
  constructor(stream: MediaStream, options?: MediaRecorderOptions) {
    super()
    this.stream = stream
    this.mimeType = options?.mimeType ?? ''
    FakeRecorder.last = this
  }
  slice = () => this.dispatchEvent(Object.assign(new Event('dataavailable'), { data: new Blob(['ab']) }))
  start = () => (this.state = 'recording')
  pause = () => (this.state = 'paused')
  resume = () => (this.state = 'recording')
  stop() {
    this.state = 'inactive'
    queueMicrotask(() => {
      this.slice()
      this.dispatchEvent(new Event('stop'))
    })
  }
}

class FakeTrack {
  enabled = true
  stopped = false
  kind: string
  constructor(kind: string) {
    this.kind = kind
  }
  stop = () => (this.stopped = true)
  getCapabilities = () => ({ zoom: { min: 1, max: 5 } })
  applyConstraints = vi.fn((_constraints: MediaTrackConstraints) => Promise.resolve())
}

class FakeStream {
  tracks: FakeTrack[]
  constructor(tracks: FakeTrack[]) {
    this.tracks = tracks
  }
  getTracks = () => this.tracks
  getVideoTracks = () => this.tracks.filter(({ kind }) => kind === 'video')
  getAudioTracks = () => this.tracks.filter(({ kind }) => kind === 'audio')
}

const getUserMedia = vi.fn<(constraints: MediaStreamConstraints) => Promise<FakeStream>>()

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('MediaRecorder', FakeRecorder)
  vi.stubGlobal('MediaStream', FakeStream)
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia } })
  vi.stubGlobal('document', Object.assign(new EventTarget(), { hidden: false }))
  vi.stubGlobal('window', { matchMedia: () => ({ matches: false }) })
  getUserMedia.mockReset()
  getUserMedia.mockImplementation(({ video, audio }) =>
    Promise.resolve(
      new FakeStream([...(video ? [new FakeTrack('video')] : []), ...(audio ? [new FakeTrack('audio')] : [])]),
    ),
  )
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

function record(tracks: FakeTrack[] = []) {
  const recording = createNoteRecording()
  const onRecorded = vi.fn<(note: Blob) => void>()
  recording.startNoteRecording(new FakeStream(tracks) as unknown as MediaStream, onRecorded)
  return { ...recording, onRecorded, recorder: FakeRecorder.last }
}

test('a note goes by itself after a minute, pauses not counted', async () => {
  const { store, togglePause, onRecorded } = record()
  await vi.advanceTimersByTimeAsync(30_000)
  togglePause()
  await vi.advanceTimersByTimeAsync(90_000)
  expect(store.getState()).toMatchObject({ phase: 'paused', seconds: 30 })
  togglePause()
  await vi.advanceTimersByTimeAsync(29_000)
  expect(onRecorded).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(5000)
  expect(store.getState().seconds).toBe(60)
  expect(onRecorded).toHaveBeenCalledOnce()
  expect(onRecorded.mock.lastCall![0]).toMatchObject({ type: 'video/mp4', size: 2 })
})

/** The page is hidden, or on the screen again. */
function show(shown: boolean): void {
  Object.assign(document, { hidden: !shown })
  document.dispatchEvent(new Event('visibilitychange'))
}

test('a note rests while the phone is in a pocket, and one that was paused stays so', async () => {
  vi.stubGlobal('window', { matchMedia: () => ({ matches: true }) })
  const { store, togglePause, onRecorded, recorder } = record()
  const pocket = async () => {
    show(false)
    await vi.advanceTimersByTimeAsync(90_000)
    expect([recorder.state, onRecorded.mock.calls]).toEqual(['paused', []])
    show(true)
  }
  await vi.advanceTimersByTimeAsync(10_000)
  await pocket()
  expect([recorder.state, store.getState()]).toEqual(['recording', { phase: 'running', seconds: 10 }])
  togglePause()
  await pocket()
  expect(store.getState().phase).toBe('paused')
  togglePause()
  await pocket()
  expect(store.getState().phase).toBe('running')
})

test('at a computer a note goes on behind another tab, but never leaves unseen', async () => {
  const { store, stopAndSendNote, onRecorded } = record()
  show(false)
  await vi.advanceTimersByTimeAsync(90_000)
  show(true)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(store.getState().seconds).toBe(60)
  expect(onRecorded).not.toHaveBeenCalled()
  stopAndSendNote()
  expect(onRecorded.mock.lastCall![0].size).toBe(2)
})

test('a talk with others pauses a note, which goes on once nobody there hears it', async () => {
  const { store, togglePause, onRecorded } = record([new FakeTrack('audio')])
  await vi.advanceTimersByTimeAsync(10_000)
  const hangUp = isOverheard.connect(() => true)
  interruptRecordings()
  interruptRecordings() // a second one begins, or the first is answered
  await vi.advanceTimersByTimeAsync(90_000)
  togglePause()
  expect([store.getState(), isRecording()]).toEqual([{ phase: 'paused', seconds: 10 }, false])
  expect(onRecorded).not.toHaveBeenCalled()
  hangUp()
  togglePause()
  expect([store.getState().phase, isRecording()]).toEqual(['running', true])
})

test('whoever hears others reads that a note may have them in it, at its start and whenever it goes on', () => {
  const hangUp = areOthersHeard.connect(() => true)
  const { togglePause, store } = record([new FakeTrack('audio')])
  expect(showToast).toHaveBeenLastCalledWith(expect.stringContaining('слова других'))
  vi.mocked(showToast).mockClear()
  togglePause()
  expect(showToast).not.toHaveBeenCalled()
  togglePause()
  expect(showToast).toHaveBeenCalledOnce()
  expect(store.getState().phase).toBe('running')
  hangUp()
})

test('a recording that was called off goes nowhere', async () => {
  const { discard, onRecorded, recorder } = record()
  discard()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(recorder.state).toBe('inactive')
  expect(onRecorded).not.toHaveBeenCalled()
})

test('what a broken recorder left is sent when the user says so', async () => {
  const { store, stopAndSendNote, onRecorded, recorder } = record()
  recorder.stop() // as when the camera is pulled out
  await vi.advanceTimersByTimeAsync(60_000)
  expect(onRecorded).not.toHaveBeenCalled()
  expect(store.getState().error).toBe('Запись прервалась. Нажмите «Отправить» – уйдёт то, что успело записаться.')
  stopAndSendNote()
  expect(onRecorded.mock.lastCall![0].size).toBe(2)
})

test('after a recording without a byte the next one can start', () => {
  const { store, startNoteRecording, stopAndSendNote, onRecorded, recorder } = record()
  recorder.state = 'inactive'
  stopAndSendNote()
  expect(store.getState()).toMatchObject({ phase: 'idle', error: 'Записать не удалось – попробуйте ещё раз.' })
  startNoteRecording(new MediaStream([]), onRecorded)
  expect(store.getState()).toEqual({ phase: 'running', seconds: 0, error: undefined })
})

test('a camera that answers after the recorder was closed is closed too', async () => {
  const late = new FakeStream([new FakeTrack('video'), new FakeTrack('audio')])
  const camera = createNoteCamera()
  getUserMedia.mockImplementation(() => {
    camera.close()
    return Promise.resolve(late)
  })
  await camera.openVideoNoteCamera()
  expect(late.tracks.map(({ stopped }) => stopped)).toEqual([true, true])
  expect(camera.store.getState().picture).toBeUndefined()
})

test('a camera without a microphone is a camera', async () => {
  const open = getUserMedia.getMockImplementation()!
  getUserMedia.mockImplementation((wanted) =>
    wanted.audio ? Promise.reject(new DOMException('', 'NotFoundError')) : open(wanted),
  )
  const camera = createNoteCamera()
  await camera.openVideoNoteCamera()
  await vi.waitFor(() => expect(camera.store.getState()).toMatchObject({ phase: 'ready', micOn: false }))
})

test('a recording keeps its tracks when the microphone or the camera is changed', async () => {
  const camera = createNoteCamera()
  await camera.openVideoNoteCamera()
  const [video, sound] = camera.stream().getTracks() as unknown as [FakeTrack, FakeTrack]
  video.applyConstraints.mockRejectedValue(new Error('no such camera'))
  camera.toggleNoteMicrophone(true)
  expect(sound).toMatchObject({ enabled: false, stopped: false })
  camera.toggleNoteMicrophone(true)
  expect(sound.enabled).toBe(true)
  await camera.flipNoteCamera(true)
  expect(video.stopped).toBe(false)
  expect(camera.store.getState()).toMatchObject({
    phase: 'ready',
    error: 'Во время записи камеру поменять нельзя. Остановите запись, потом поменяйте.',
  })
  camera.toggleNoteMicrophone(false)
  expect(sound.stopped).toBe(true)
})

test('another camera can be asked for again when it did not open', async () => {
  const camera = createNoteCamera()
  await camera.openVideoNoteCamera()
  const [old] = camera.stream().getVideoTracks() as unknown as [FakeTrack]
  old.applyConstraints.mockRejectedValue(new Error('no such camera'))
  const working = getUserMedia.getMockImplementation()!
  getUserMedia.mockRejectedValue(new DOMException('Requested device not found', 'NotFoundError'))
  const flip = async () => {
    const flipped = camera.flipNoteCamera(false)
    await vi.advanceTimersByTimeAsync(350)
    await flipped
  }
  await flip()
  expect(old.stopped).toBe(true)
  expect(camera.store.getState()).toMatchObject({ phase: 'lost', facing: 'environment' })
  getUserMedia.mockImplementation(working)
  await flip()
  expect(camera.store.getState()).toMatchObject({ phase: 'ready', facing: 'user', mirrored: true, error: undefined })
})

test('a slow camera gets only the newest zoom', async () => {
  const camera = createNoteCamera()
  await camera.openVideoNoteCamera()
  const [track] = camera.stream().getVideoTracks() as unknown as [FakeTrack]
  for (const zoom of [2, 2.01, 3, 9]) camera.setCameraZoom(zoom)
  await vi.advanceTimersByTimeAsync(200)
  expect(track.applyConstraints.mock.calls.map(([{ advanced }]) => advanced)).toEqual([[{ zoom: 2 }], [{ zoom: 5 }]])
})

test.each<[string, [id: number, x: number, y: number][], { side?: string; zoom: number }]>([
  [
    'to the left',
    [
      [1, 200, 100],
      [1, 170, 102],
      [1, 130, 110],
    ],
    { side: 'left', zoom: 1 },
  ],
  [
    'to the right',
    [
      [1, 100, 100],
      [1, 170, 100],
    ],
    { side: 'right', zoom: 1 },
  ],
  [
    'a little to the side',
    [
      [1, 100, 100],
      [1, 155, 100],
    ],
    { zoom: 1 },
  ],
  [
    'upwards',
    [
      [1, 100, 300],
      [1, 110, 190],
      [1, 190, 80],
    ],
    { zoom: 5 },
  ],
  [
    'apart',
    [
      [1, 100, 100],
      [2, 200, 100],
      [2, 300, 100],
    ],
    { zoom: 2 },
  ],
])('fingers that go %s', (_, path, { side, zoom }) => {
  let range: ZoomRange = { min: 1, max: 5, step: 0.1, value: 1 }
  const set = (value: number) => (range = { ...range, value: Math.min(5, Math.max(1, value)) })
  const gestures = stageGestures({ range: () => range, set })
  const down = new Set<number>()
  for (const [id, x, y] of path) {
    if (down.has(id)) gestures.move({ id, x, y })
    else gestures.down({ id, x, y })
    down.add(id)
  }
  expect([...down].map((id) => gestures.up(id)).find(Boolean)).toBe(side)
  expect(range.value).toBeCloseTo(zoom)
})

test.each([
  [
    new DOMException('', 'NotFoundError'),
    false,
    'Камера не найдена. Закройте другие приложения с камерой и откройте снова.',
  ],
  [new Error('Permission denied'), true, 'Нет доступа к камере. Разрешите её в настройках телефона.'],
  [new Error('broken'), true, 'Не удалось сменить камеру'],
  [new Error('broken'), false, 'Нет доступа к камере или микрофону'],
  [
    new DOMException('Could not start video source', 'NotReadableError'),
    false,
    'Камера или микрофон заняты другой программой. Закройте её и попробуйте ещё раз.',
  ],
  ['broken', false, 'Нет доступа к камере или микрофону'],
])('the camera says %s (switching: %s)', (error, switching, text) => {
  expect(cameraErrorText(error, switching)).toBe(text)
})
