/*
 * Turns a stream or an audio node into frames of level, spectral features and, now and then,
 * chroma. A new source or track takes the old graph down, raises the revision and builds another.
 * Within 12 ms of audio time `read` returns the same frame object, so several readers can share
 * one analysis. The level measured behind the gain sets that gain for the next readings. Where the
 * context doesn't run or the graph hears next to nothing, a receiver's statistics answer instead,
 * if there are some.
 */
import { nextAnalysisGain } from '@/dancer/ear/analysisGain'
import { readChroma } from '@/dancer/ear/chroma'
import { AUDIBLE_LEVEL, type DanceAudioFrame } from '@/dancer/ear/danceFrame'
import { type DanceSound, receiverOf } from '@/dancer/ear/danceSound'
import { statsLevelReader } from '@/dancer/ear/receiverLevel'
import { resumeOnGesture } from '@/dancer/ear/resumeOnGesture'
import { readSpectralFeatures } from '@/dancer/ear/spectralFeatures'
import { getMusicContext } from '@/music/player/musicContext'

/**
 * At 44.1 kHz this is a window of about 93 ms, with bins about 10.8 Hz wide.
 */
const FFT_SIZE = 4096
const SMOOTHING = 0.2
const ANALYSE_EVERY_S = 0.012
const CHROMA_EVERY_S = 0.18
const CHROMA_LEVEL = 0.006
/** Smaller steps of the gain aren't worth an event for the audio thread. */
const GAIN_STEP = 0.008
const GAIN_GLIDE_S = 0.06
/**
 * Stands in for the time since the last reading, which is infinite at first: `nextAnalysisGain`
 * would take that for 0 and leave the gain where it is.
 */
const FIRST_STEP_MS = 25

interface Graph {
  context: BaseAudioContext
  gain: GainNode
  analyser: AnalyserNode
  undo: (() => void)[]
}

/** Never throws: the player may have cut its own node loose meanwhile. */
function takeDown(undo: readonly (() => void)[]): void {
  // Each step has its own `try`, so that one failing link doesn't keep the later ones connected.
  for (const step of undo)
    try {
      step()
    } catch {
      // it's apart already
    }
}

/** Null where the browser can't listen to that. */
function listenTo({ source }: DanceSound): Graph | null {
  const undo: (() => void)[] = []
  try {
    // An `AudioNode` has a `context`, a `MediaStream` has none. A node can only be connected
    // within its own context, so the analyser is made there.
    const isNode = 'context' in source
    const music = isNode ? null : getMusicContext()
    const context = isNode ? source.context : music!
    const from = isNode ? source : music!.createMediaStreamSource(source)
    const analyser = context.createAnalyser()
    analyser.fftSize = FFT_SIZE
    analyser.smoothingTimeConstant = SMOOTHING
    const gain = context.createGain()
    // Each undo step is noted before its connection is made; if `connect` throws, `takeDown`
    // swallows the failing disconnect too.
    undo.push(() => from.disconnect(gain)) // that link alone: the loudspeakers hang on the same node
    from.connect(gain)
    undo.push(() => gain.disconnect())
    gain.connect(analyser)
    undo.push(() => analyser.disconnect())
    if (music) {
      const silence = music.createGain() // a graph without an end doesn't run
      // With a gain of 0 the stream keeps the graph running without being heard through it.
      silence.gain.value = 0
      undo.push(() => silence.disconnect())
      analyser.connect(silence)
      silence.connect(music.destination)
      undo.push(resumeOnGesture(music))
    }
    return { context, gain, analyser, undo }
  } catch {
    takeDown(undo)
    return null
  }
}

/** Level and peak of the newest quarter; every second sample will do. */
function loudness(samples: Float32Array): { level: number; peak: number } {
  let sum = 0
  let peak = 0
  const from = samples.length - 1024
  for (let at = from; at < samples.length; at += 2) {
    const x = samples[at]!
    sum += x * x
    peak = Math.max(peak, Math.abs(x))
  }
  // 1024 samples, every second one taken, make the 512 of this root mean square.
  return { level: Math.sqrt(sum / 512), peak }
}

/** Listens to one sound at a time, and tells with each picture what it hears. */
export class DanceAnalyser {
  readonly #samples = new Float32Array(FFT_SIZE)
  readonly #spectrum = new Uint8Array(FFT_SIZE / 2)
  readonly #previous = new Uint8Array(FFT_SIZE / 2)
  readonly #decibels = new Float32Array(FFT_SIZE / 2)
  readonly #cumulative = new Float32Array(FFT_SIZE / 2)
  #sound: DanceSound | null = null
  /**
   * Not reset by `disconnect`: the same song heard again gets a new number as well.
   */
  #revision = 0
  #graph: Graph | null = null
  #statsLevel: ((now: number) => DanceAudioFrame | null) | undefined
  #gain = 1
  #analysedAt = -Infinity
  #chromaAt = -Infinity
  #last: DanceAudioFrame | null = null

  read(sound: DanceSound): DanceAudioFrame | null {
    // Compares source and track, not the `DanceSound`, which may be a new object at each call. A
    // stream whose live track changes is set up anew.
    if (this.#sound?.source !== sound.source || this.#sound.track !== sound.track) this.#turnTo(sound)
    const graph = this.#graph
    if (graph?.context.state !== 'running') return this.#statsFrame()
    const time = graph.context.currentTime
    if (!this.#last || time - this.#analysedAt >= ANALYSE_EVERY_S) this.#last = this.#analyse(graph, time)
    // A frame too quiet to count is still returned when the statistics have nothing to offer.
    return this.#last.level >= AUDIBLE_LEVEL ? this.#last : (this.#statsFrame() ?? this.#last)
  }

  disconnect(): void {
    takeDown(this.#graph?.undo ?? [])
    this.#graph = this.#sound = this.#last = null
    this.#statsLevel = undefined
    // A new gain node starts at 1 too, so the number and the node agree.
    this.#gain = 1
    this.#analysedAt = this.#chromaAt = -Infinity
  }

  #statsFrame(): DanceAudioFrame | null {
    return this.#statsLevel?.(performance.now()) ?? null
  }

  /** What can't be listened to isn't tried again. */
  #turnTo(sound: DanceSound): void {
    this.disconnect()
    // Has to follow `disconnect`, which clears it. It is set even if `listenTo` then returns null,
    // and so the next `read` sees no change and doesn't try again.
    this.#sound = sound
    this.#revision++
    const receiver = receiverOf(sound)
    if (receiver) this.#statsLevel = statsLevelReader(receiver, this.#revision)
    this.#graph = listenTo(sound)
  }

  #analyse({ context, gain, analyser }: Graph, time: number): DanceAudioFrame {
    analyser.getFloatTimeDomainData(this.#samples)
    analyser.getByteFrequencyData(this.#spectrum)
    const { level, peak } = loudness(this.#samples)
    const isFirst = !this.#last
    const elapsed = isFirst ? FIRST_STEP_MS : (time - this.#analysedAt) * 1000
    const next = nextAnalysisGain(this.#gain, level, peak, elapsed)
    // `#gain` changes only together with the node, so it remains the value that the node is
    // gliding to.
    if (Math.abs(next - this.#gain) > GAIN_STEP) {
      gain.gain.setTargetAtTime(next, time, GAIN_GLIDE_S)
      this.#gain = next
    }
    const binWidth = context.sampleRate / FFT_SIZE
    // The first frame of a sound has nothing to compare with; the spectrum left from the sound
    // before would look like a beat.
    const before = isFirst ? null : this.#previous
    const frame: DanceAudioFrame = {
      sourceRevision: this.#revision,
      level,
      ...readSpectralFeatures(this.#spectrum, before, this.#cumulative, binWidth, level, peak),
    }
    // Only after the features were read, or the spectrum would be compared with itself.
    this.#previous.set(this.#spectrum)
    if (level > CHROMA_LEVEL && time - this.#chromaAt >= CHROMA_EVERY_S) {
      // Noted before the search, so a reading without a clear note also waits 0.18 s for the next
      // try.
      this.#chromaAt = time
      analyser.getFloatFrequencyData(this.#decibels)
      const chroma = readChroma(this.#decibels, binWidth)
      if (chroma) frame.chroma = chroma
    }
    this.#analysedAt = time
    return frame
  }
}
