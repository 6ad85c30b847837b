/*
 * Sends the user's microphone through a graph for volume and voice gate, and falls back to the
 * bare input where the graph fails or isn't running. start() asks the device for the user's
 * choices, builds the graph, then asks again; the gate follows in its own time. Later changes come
 * in through refresh(), which sets gain and muting at once and leaves the slow device constraints
 * to one loop at a time. Work that waited checks first whether this microphone is still current,
 * as the cabin may have been left.
 */
import { wait } from '@/core/wait'
import type { CabinMicPreferences } from '@/cabinmedia/microphone/cabinMicPreferences'
import type { VoiceGateLevel, VoiceGateSettings } from '@/cabinmedia/microphone/gateRule'
import { MicrophoneGraph } from '@/cabinmedia/microphone/microphoneGraph'
import {
  idleMicrophoneStatus,
  microphoneStatus,
  type MicrophoneProcessingStatus,
} from '@/cabinmedia/microphone/microphoneStatus'
import { log } from '@/core/log/logger'

/** Nobody waits longer for a slow device: it follows. */
const START_BUDGET_MS = 1500
const RESUME_BUDGET_MS = 1000

/**
 * The work isn't cancelled when the time runs out, it goes on in the background. The three races
 * in start() thus take at most 1500 + 1000 + 1500 = 4000 ms together.
 */
const atMost = (ms: number, work: Promise<unknown>): Promise<unknown> => Promise.race([work, wait(ms)])

/** Whether and how loud the user is heard in a cabin. Where something is missing, the microphone goes out as it is. */
export class CabinMicrophone {
  readonly input: MediaStreamTrack
  readonly #preferences: () => CabinMicPreferences
  readonly #owned: () => boolean
  readonly #changed: () => void
  #graph: MicrophoneGraph | null = null
  #closed = false
  #enabled = false
  #starting = true
  /** Choices wait for the device. */
  #dirty = false
  #applying: Promise<void> | null = null
  #constraintError = false
  /**
   * The choices that the device last accepted; refused ones don't get in here.
   */
  #lastProcessing = ''
  #level: VoiceGateLevel | null = null
  #lastGateSettings = ''

  constructor(
    input: MediaStreamTrack,
    preferences: () => CabinMicPreferences,
    owned: () => boolean,
    changed: () => void,
  ) {
    this.input = input
    this.#preferences = preferences
    this.#owned = owned
    this.#changed = changed
  }

  get current(): boolean {
    return !this.#closed && this.#owned()
  }

  /** What the members get. */
  get output(): MediaStreamTrack {
    // The answer can change with the graph, so it isn't to be kept beyond the next changed().
    return this.#graph?.isRunning ? this.#graph.track : this.input
  }

  get processedStream(): MediaStream | null {
    return this.#graph?.isRunning ? this.#graph.destination.stream : null
  }

  get voiceLevel(): VoiceGateLevel | null {
    return this.current && this.input.enabled && this.#graph?.isRunning ? this.#level : null
  }

  /**
   * Both count, since output switches between them.
   */
  ownsTrack = (track: MediaStreamTrack): boolean => track === this.input || track === this.#graph?.track

  get gateSettings(): VoiceGateSettings {
    const { voiceThresholdAuto: auto, voiceThresholdDb: threshold, pushToTalk: bypass } = this.#preferences()
    return { auto, threshold, bypass, enabled: this.input.enabled }
  }

  syncGate(): void {
    const gate = this.#graph?.gate
    const settings = this.gateSettings
    // For example true|-50|false|true for auto, threshold, bypass and enabled. Equal settings
    // aren't posted again; without a gate nothing is noted, so a later one still gets them.
    const key = Object.values(settings).join('|')
    if (!gate || key === this.#lastGateSettings) return
    this.#lastGateSettings = key
    // The level was measured under the former settings.
    this.#level = null
    gate.port.postMessage(settings)
  }

  get #isAlive(): boolean {
    return this.current && this.input.readyState === 'live'
  }

  setEnabled(on: boolean): void {
    if (this.#isAlive) this.#enabled = on
    this.applyEnabled()
  }

  /** Whoever is at a volume of 0 is silent from the start. */
  applyEnabled(): void {
    // The wish is kept apart from the track's state: at gain 0 the track is off, and a refresh
    // with more gain brings the wish back.
    const on = this.#enabled && this.#isAlive && this.#preferences().gain > 0
    this.input.enabled = on
    if (this.#graph) this.#graph.track.enabled = on
    this.syncGate()
  }

  async start(): Promise<void> {
    try {
      await atMost(START_BUDGET_MS, this.refresh())
      if (this.current) await this.#build()
      // A second time, since there is now a graph to take the gain, and refused constraints get
      // another try.
      if (this.current) await atMost(START_BUDGET_MS, this.refresh())
    } finally {
      this.#starting = false
      this.#tellChange()
    }
  }

  #tellChange(): void {
    if (this.current) this.#changed()
  }

  async #build(): Promise<void> {
    try {
      const graph = new MicrophoneGraph(this.input, this.#preferences().gain, () => {
        if (!this.current) return
        this.applyEnabled()
        this.#changed()
      })
      // Kept before the wait, so that a close() during it reaches the graph too.
      this.#graph = graph
      if (graph.context.state !== 'running') await atMost(RESUME_BUDGET_MS, graph.context.resume())
      if (!this.current) return this.close()
      this.applyEnabled()
      // Not awaited: the microphone goes out without the gate until that is in place.
      void this.#attachGate(graph)
    } catch (error) {
      log.warn('call', '[room] microphone goes out unprocessed', error)
      this.#dropGraph()
    }
  }

  #dropGraph(): void {
    this.#graph?.close()
    this.#graph = null
    this.applyEnabled()
  }

  async #attachGate(graph: MicrophoneGraph): Promise<void> {
    // The graph can be dropped or the cabin left while the gate is being made.
    const isStill = () => this.current && this.#graph === graph
    try {
      const gate = await graph.makeGate(() => this.gateSettings, isStill)
      if (!gate) return
      gate.port.onmessage = ({ data }: MessageEvent<VoiceGateLevel>) => {
        // Late messages of a removed gate, or those for a muted input, would show a level that
        // isn't there.
        const isCurrent = isStill() && graph.gate === gate && this.input.enabled
        if (isCurrent && Number.isFinite(data.db) && Number.isFinite(data.threshold)) this.#level = data
      }
      // A processor that threw gives out silence from then on, so the gate is taken out of the
      // path.
      gate.onprocessorerror = () => {
        if (!isStill() || graph.gate !== gate) return
        this.#removeGate(graph)
        this.#changed()
      }
      graph.insertGate(gate)
      // Forces a sending, even where the settings equal those last posted.
      this.#lastGateSettings = ''
      this.syncGate()
    } catch (error) {
      log.warn('call', '[room] no voice gate', error)
      if (isStill()) this.#removeGate(graph)
    }
    if (isStill()) this.#changed()
  }

  #removeGate(graph: MicrophoneGraph): void {
    graph.removeGate()
    this.#level = null
  }

  /** Takes the user's choices over; settles when the device has answered. */
  refresh(): Promise<void> {
    if (!this.current) return Promise.resolve()
    this.applyGain()
    this.applyEnabled()
    // Set before a running loop is joined, so that it goes round once more for these choices.
    this.#dirty = true
    if (this.#applying) return this.#applying
    const applying = this.#apply().finally(() => {
      if (this.#applying === applying) this.#applying = null
      this.#tellChange()
    })
    this.#applying = applying
    this.#changed()
    return applying
  }

  async #apply(): Promise<void> {
    while (this.current && this.#dirty) {
      this.#dirty = false
      const { autoGainControl, echoCancellation, noiseSuppression } = this.#preferences()
      const key = [autoGainControl, echoCancellation, noiseSuppression].join('|')
      // After a refusal the same choices are tried again at the next refresh.
      if (key === this.#lastProcessing && !this.#constraintError) continue
      try {
        const processing = { autoGainControl, echoCancellation, noiseSuppression }
        // applyConstraints replaces the whole set: without the present constraints, whatever else
        // was asked of the device would drop out.
        await this.input.applyConstraints({ ...this.input.getConstraints(), ...processing })
        this.#lastProcessing = key
        this.#constraintError = false
      } catch {
        // Not thrown: the microphone goes on as it is, and status tells of the refusal.
        this.#constraintError = true
      }
      if (!this.current) return
      this.applyGain()
      const now = this.#preferences()
      // Choices may change during the wait. If noise suppression went off, true|true|true became
      // true|true|false, and the loop runs again.
      if ([now.autoGainControl, now.echoCancellation, now.noiseSuppression].join('|') !== key) this.#dirty = true
    }
  }

  applyGain(): void {
    if (!this.#graph || !this.current) return
    try {
      this.#graph.setGain(this.#preferences().gain)
    } catch {
      // Without the graph the input goes out at its own volume.
      this.#dropGraph()
    }
  }

  get status(): MicrophoneProcessingStatus {
    if (!this.#isAlive) return idleMicrophoneStatus
    return microphoneStatus({
      wanted: this.#preferences(),
      reported: this.input.getSettings(),
      busy: this.#starting || this.#applying !== null,
      refused: this.#constraintError,
      processed: this.output !== this.input,
      gated: Boolean(this.#graph?.gate),
    })
  }

  /** The captured microphone itself stays with whoever opened it. */
  close(): void {
    if (this.#closed) return
    // From now on current is false, and what still waits gives up at its next check.
    this.#closed = true
    this.#enabled = this.#dirty = false
    this.#graph?.close()
    this.#graph = null
  }
}
