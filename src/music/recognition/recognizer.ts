import type { DecodedTrack, MusicTrack } from '@/cabins/musicRoomSnapshot'
import { onTresicStatus } from '@/cabins/tresicStatus'
import { bareJid } from '@/core/jid'
import { decodedTrack } from '@/music/player/decodedTracks'
import { musicPlayer } from '@/music/player/musicPlayer'
import { recognitionCapture } from '@/music/recognition/recognitionCapture'
import {
  getRecognitionStatus,
  IDLE_RECOGNITION_STATUS,
  type RecognitionStatus,
  type RecognizedTrack,
  setRecognitionMatch,
  setRecognitionStatus,
} from '@/music/recognition/recognitionStatus'
import type { FromRecognition, ToRecognition } from '@/music/recognition/recognitionWorker'
import {
  isUsableReference,
  loadReferenceFingerprints,
  MAX_REFERENCE_FINGERPRINTS,
  type ReferenceFingerprintRecord,
  renderRecognitionSamples,
  storeReferenceFingerprint,
} from '@/music/recognition/references'
import { danceStream } from '@/music/robot/robotPlayback'
import { onCabinChange } from '@/music/session/cabinSession'
import { sessionSnapshot } from '@/music/session/sessionSnapshot'
import { isServiceTrack } from '@/music/wire/trackAddress'

const SYNC_AFTER_MS = 150
const LOOK_EVERY_MS = 1000
/** One window that fits nowhere is no other song yet. */
const MOST_MISSES = 2

const named = (track: MusicTrack, { tags }: DecodedTrack): RecognizedTrack => ({
  id: track.id,
  title: tags.title || track.title,
  artist: tags.artist || track.artist,
  ...(tags.genre && { genre: tags.genre }),
})

/** Tells which song plays in the cabin, for as long as somebody is signed in. The answer ends it. */
export function startMusicRecognition(jid: string): () => void {
  const account = bareJid(jid)
  let worker: Worker | undefined
  let hasWorkerFailed = false
  let isStopped = false
  /** The stored songs are read. */
  let isReady = false
  let stored: ReferenceFingerprintRecord[] = []
  const known = new Map<string, RecognizedTrack>()
  /** They gave no fingerprint. */
  const unusable = new Set<string>()

  let room: string | null = null
  let heard: MediaStream | null = null
  /** Raised with each other sound: answers about the one before are late. */
  let turn = 0
  let misses = 0
  let requests = 0
  let sample: { request: number; turn: number } | undefined
  let reference: { request: number; song: RecognizedTrack; indexedAt: number } | undefined

  const say = (status: RecognitionStatus['status']) => setRecognitionStatus({ room, status, source: 'capture' })
  const post = (message: ToRecognition, transfer: Transferable[] = []) => worker?.postMessage(message, transfer)
  const capture = recognitionCapture(takeWindow, () => say('unavailable'))

  function forgetSound(): void {
    turn++
    misses = 0
    sample = undefined
    heard = null
    capture.disconnect()
  }

  function remember({ id, title, artist, genre }: RecognizedTrack): void {
    known.delete(id)
    known.set(id, { id, title, artist, ...(genre && { genre }) })
    const [oldest] = known.keys()
    if (known.size <= MAX_REFERENCE_FINGERPRINTS || oldest === undefined) return
    known.delete(oldest)
    post({ kind: 'remove', id: oldest })
  }

  function restore(): void {
    if (!worker) return
    for (const record of stored.splice(0).filter(isUsableReference)) {
      post({ kind: 'restore', id: record.id, fingerprint: record.fingerprint })
      remember(record)
    }
  }

  function startWorker(): void {
    if (worker || hasWorkerFailed || isStopped) return
    worker = new Worker(new URL('./recognitionWorker.ts', import.meta.url), { type: 'module' })
    worker.onmessage = ({ data }: MessageEvent<FromRecognition>) => takeAnswer(data)
    worker.onerror = worker.onmessageerror = () => {
      worker?.terminate()
      worker = undefined
      hasWorkerFailed = true
      sample = reference = undefined
      capture.disconnect()
      say('unavailable')
    }
    restore()
  }

  function takeAnswer(answer: FromRecognition): void {
    if (isStopped) return
    if (answer.request === reference?.request) {
      const { song, indexedAt } = reference
      reference = undefined
      if (answer.kind === 'reference' && answer.fingerprint.values.length > 0) {
        remember(song)
        storeReferenceFingerprint({ ...song, account, indexedAt, fingerprint: answer.fingerprint }).catch(() => {}) // known until the program ends
      } else unusable.add(song.id)
      planSync()
    } else if (answer.request === sample?.request) {
      const isLate = sample.turn !== turn
      sample = undefined
      if (isLate || !room || !heard) return
      const song = answer.kind === 'sample' && answer.match ? known.get(answer.match.id) : undefined
      if (song) {
        misses = 0
        setRecognitionMatch(room, 'capture', song)
      } else if (++misses >= MOST_MISSES || getRecognitionStatus().status !== 'matched') say('unknown')
    }
  }

  function takeWindow(samples: Float32Array<ArrayBuffer>): void {
    if (!worker || !heard || sample || !isReady) return
    if (known.size === 0) return say('unknown')
    sample = { request: ++requests, turn }
    post({ kind: 'sample', request: sample.request, samples }, [samples.buffer])
  }

  /** Learns a song of the queue, to know it when it comes out of somebody's computer one day. */
  async function learn(track: MusicTrack, decoded: DecodedTrack): Promise<void> {
    if (!worker || !isReady || reference || known.has(track.id) || unusable.has(track.id)) return
    const mine = { request: ++requests, song: named(track, decoded), indexedAt: Date.now() }
    reference = mine
    const asked = worker
    try {
      const samples = await renderRecognitionSamples(decoded.buffer)
      if (isStopped || worker !== asked || reference !== mine) return
      post({ kind: 'reference', id: track.id, request: mine.request, samples }, [samples.buffer])
    } catch {
      unusable.add(track.id)
      if (reference === mine) reference = undefined
    }
  }

  async function listenTo(stream: MediaStream): Promise<void> {
    forgetSound()
    heard = stream
    say(hasWorkerFailed ? 'unavailable' : 'listening')
    if (!worker) return
    const mine = turn
    if (!(await capture.setSource(stream)) && mine === turn) say('unavailable')
  }

  function sync(): void {
    const { room: cabin, voice, musicRoom, nowPlaying, state } = sessionSnapshot()
    const now = voice === 'on' ? cabin : null
    if (now !== room) {
      forgetSound()
      room = now
    }
    if (!room) return setRecognitionStatus(IDLE_RECOGNITION_STATUS)
    const isQueueHere = musicRoom === null || musicRoom === room
    const playing = isQueueHere && !state?.paused ? nowPlaying : null
    const stream = danceStream()
    if (stream || playing) startWorker()
    if (stream) {
      if (stream !== heard) void listenTo(stream)
    } else {
      if (heard) forgetSound()
      if (playing?.loaded && musicPlayer.position !== null)
        setRecognitionMatch(room, 'queue', named(playing.track, playing.loaded))
      else setRecognitionStatus(IDLE_RECOGNITION_STATUS)
    }
    if (!isQueueHere) return
    for (const track of state?.queue ?? []) {
      if (reference) return
      const decoded = isServiceTrack(track) ? undefined : decodedTrack(track.id)
      if (decoded) void learn(track, decoded)
    }
  }

  let syncTimer: ReturnType<typeof setTimeout> | undefined
  function planSync(): void {
    if (isStopped) return
    syncTimer ??= setTimeout(() => {
      syncTimer = undefined
      sync()
    }, SYNC_AFTER_MS)
  }
  const look = setInterval(() => {
    if (sessionSnapshot().room) planSync()
  }, LOOK_EVERY_MS)
  const unsubscribe = [onCabinChange(planSync), musicPlayer.on(planSync), onTresicStatus(planSync)]

  void loadReferenceFingerprints(account)
    .then((records) => {
      const newest = records.toSorted((a, b) => b.indexedAt - a.indexedAt).slice(0, MAX_REFERENCE_FINGERPRINTS)
      stored = newest.toReversed()
    })
    .catch(() => {}) // then it learns anew
    .finally(() => {
      if (isStopped) return
      isReady = true
      restore()
      planSync()
    })

  return () => {
    isStopped = true
    clearInterval(look)
    clearTimeout(syncTimer)
    for (const stop of unsubscribe) stop()
    forgetSound()
    worker?.terminate()
    setRecognitionStatus(IDLE_RECOGNITION_STATUS)
  }
}
