import { vi } from 'vitest'
import { SimulatedStream, SimulatedTrack } from '@/shell/testing/media'
import { currentProgram, type Program } from '@/shell/testing/program'

/*
 * What a program needs beside chats and calls to hold a cabin: the wiring of its folders, and a page with a microphone,
 * loudspeakers and an audio engine.
 */

/** The chats are on the screen. */
const AFTER_START_MS = 2000

/** Open microphones of each run of a program. */
const opened = new WeakMap<Program, Set<SimulatedTrack>>()

/** How many microphones that page holds open for a room's voice. */
export const openMicrophones = (program: Program): SimulatedTrack[] =>
  program.isOpen ? [...(opened.get(program) ?? [])].filter(({ readyState }) => readyState === 'live') : []

function openMicrophone(program: Program): SimulatedStream {
  const track = new SimulatedTrack()
  opened.set(program, (opened.get(program) ?? new Set()).add(track))
  return new SimulatedStream([track])
}

/** Plays at once, and tells no length. */
export class SimulatedAudio extends EventTarget {
  srcObject: SimulatedStream | null = null
  muted = false
  autoplay = false
  paused = true
  volume = 1
  duration = 0
  currentTime = 0
  readyState = 4
  error = null
  preload = ''
  loop = false
  setAttribute = () => {}
  removeAttribute = () => {}
  load = () => {}
  remove = () => {}
  append = () => {}
  play(): Promise<void> {
    this.paused = false
    return Promise.resolve()
  }
  pause(): void {
    this.paused = true
  }
  set src(_address: string) {
    queueMicrotask(() => this.dispatchEvent(new Event('loadedmetadata')))
  }
}

class Param {
  value: number
  constructor(value = 1) {
    this.value = value
  }
  setTargetAtTime(value: number): void {
    this.value = value
  }
  setValueAtTime = (value: number) => this.setTargetAtTime(value)
  linearRampToValueAtTime = (value: number) => this.setTargetAtTime(value)
  cancelScheduledValues = () => {}
}

class Node {
  connect = <T>(next: T): T => next
  disconnect = () => {}
}

class Gain extends Node {
  gain: Param
  constructor(_context: unknown, { gain = 1 }: { gain?: number } = {}) {
    super()
    this.gain = new Param(gain)
  }
}

/** Plays a song by the test's time. */
class Source extends Node {
  onended: (() => void) | null = null
  private readonly length: number
  private timer: ReturnType<typeof setTimeout> | undefined
  private readonly context: Engine
  constructor(context: Engine, { buffer }: { buffer?: { duration: number } } = {}) {
    super()
    this.context = context
    this.length = buffer?.duration ?? 0
  }
  start(at = 0, offset = 0): void {
    const left = at - this.context.currentTime + this.length - offset
    if (this.length > 0) this.timer = setTimeout(() => this.onended?.(), left * 1000)
  }
  stop(): void {
    clearTimeout(this.timer)
  }
}

/** Of songs that came, in seconds, by their bytes: the address ends with the length. */
const lengthOf = (bytes: ArrayBuffer) => Number(/(\d+)$/.exec(new TextDecoder().decode(bytes))?.[1] ?? 0) / 1000

class Engine extends EventTarget {
  state = 'running'
  readonly sampleRate = 48_000
  readonly baseLatency = 0
  readonly outputLatency = 0
  readonly destination = new Node()
  readonly audioWorklet = { addModule: () => Promise.reject(new Error('no processors here')) }
  get currentTime(): number {
    return performance.now() / 1000
  }
  private become(state: string): Promise<void> {
    this.state = state
    return Promise.resolve()
  }
  resume = () => this.become('running')
  suspend = () => this.become('suspended')
  close = () => this.become('closed')
  createMediaStreamDestination = () =>
    Object.assign(new Node(), { stream: new SimulatedStream([new SimulatedTrack()]) })
  createMediaStreamSource(): never {
    throw new Error('nobody measures voices here')
  }
  decodeAudioData(bytes: ArrayBuffer) {
    const duration = lengthOf(bytes)
    if (!duration) return Promise.reject(new Error('no song'))
    return Promise.resolve({ duration, length: duration * 48_000, numberOfChannels: 2, sampleRate: 48_000 })
  }
}

/** Gives the running program's page what a cabin asks of it. */
function furnish(): void {
  const program = currentProgram()!
  Object.assign(program.globals.navigator!, {
    mediaDevices: {
      getUserMedia: () => Promise.resolve(openMicrophone(program)),
      enumerateDevices: () => Promise.resolve([]),
      addEventListener: () => {},
      removeEventListener: () => {},
    },
  })
  const body = { append: () => {} }
  Object.assign(program.globals.document!, {
    body,
    documentElement: { dataset: {} },
    createElement: () => Object.assign(new SimulatedAudio(), { style: {} }),
  })
}

/** The page's classes, which all programs share. */
export function furnishCabins(): void {
  vi.stubGlobal('Audio', SimulatedAudio)
  vi.stubGlobal('MediaStream', SimulatedStream)
  vi.stubGlobal('AudioContext', Engine)
  vi.stubGlobal('GainNode', Gain)
  vi.stubGlobal('ConstantSourceNode', Source)
  vi.stubGlobal('AudioBufferSourceNode', Source)
}

/** All that a program can do with cabins and their music. */
export async function loadCabins() {
  furnish()
  const program = currentProgram()!
  vi.doMock('@/media/transport/mediaFetch', async (original) => ({
    ...(await original<object>()),
    fetchMediaBytes(url: string) {
      if (!program.hasNetwork) return Promise.reject(new Error('no network'))
      return Promise.resolve({ buf: new TextEncoder().encode(url), via: 'fetch', status: 200 })
    },
  }))
  const { wireMusic } = await import('@/music/wiring')
  const { wireCabins } = await import('@/cabins/wiring')
  const { wireCabinMedia } = await import('@/cabinmedia/wiring')
  const parts = {
    ...(await import('@/cabinmedia/mixer/voiceMixer')),
    ...(await import('@/cabinmedia/voice/roomCallManager')),
    ...(await import('@/cabins/invites/roomAccess')),
    ...(await import('@/cabins/invites/sendInvite')),
    ...(await import('@/cabins/list/cabinList')),
    ...(await import('@/cabins/list/cabinRows')),
    ...(await import('@/cabins/ports')),
    ...(await import('@/cabins/rooms/unfinishedRooms')),
    ...(await import('@/cabins/list/watchCabins')),
    ...(await import('@/music/door')),
    ...(await import('@/music/player/musicPlayer')),
  }
  wireMusic()
  wireCabins()
  wireCabinMedia()
  // What is loaded at its first use would belong to whichever program started last.
  const { roomPin } = await import('@/cabinmedia/ports')
  const { roomInvites, callIqs } = await import('@/xmpp/ports')
  const { noteRecipientReview } = await import('@/crypto/ports')
  const catalog = await import('@/cabins/catalog/roomCatalog')
  const { handleEncryptedRoomInvite } = await import('@/cabins/invites/keepInvite')
  roomPin.connect(catalog.roomPin)
  roomInvites.keep.connect(handleEncryptedRoomInvite)
  callIqs.noteRejected.connect(() => {})
  noteRecipientReview.connect(() => {})
  await parts.loadMusicEngine()
  setTimeout(() => {
    parts.watchForUnfinishedRooms()
    parts.watchCabins()
  }, AFTER_START_MS)
  return parts
}
export type CabinParts = Awaited<ReturnType<typeof loadCabins>>
