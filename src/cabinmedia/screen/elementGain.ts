import { clampElementVolume, softClipCurve } from '@/cabinmedia/screen/softClip'

const GLIDE_S = 0.02
const START_MS = 1500

interface ElementGain {
  context: AudioContext
  gain: GainNode
  nodes: AudioNode[]
  /** The element's own stream. */
  original: MediaStream
  /** Its pictures with the louder sound. */
  playback: MediaStream
  generated: MediaStreamTrack
  /** Plays the own stream silently: a received track flows only into an element. */
  keep: HTMLAudioElement
  starting: boolean
  fallback?: ReturnType<typeof setTimeout>
}

/** An element has at most one. */
const elementGainGraphs = new WeakMap<HTMLMediaElement, ElementGain>()

const elementMediaStream = ({ srcObject }: HTMLMediaElement): MediaStream | null =>
  srcObject && 'getAudioTracks' in srcObject && 'getVideoTracks' in srcObject ? srcObject : null

export const playMediaElement = (element: HTMLMediaElement): void => void element.play().catch(() => {})

const removeKeep = (keep: HTMLAudioElement) => {
  keep.pause()
  keep.srcObject = null
  keep.remove()
}

export function releaseElementGain(element: HTMLMediaElement): void {
  const graph = elementGainGraphs.get(element)
  if (!graph) return
  const { context, nodes, original, playback, generated, keep, fallback } = graph
  elementGainGraphs.delete(element)
  clearTimeout(fallback)
  context.onstatechange = null
  if (element.srcObject === playback) element.srcObject = original
  removeKeep(keep)
  for (const node of nodes) node.disconnect()
  generated.stop()
  context.close().catch(() => {})
}

function releaseAndPlay(element: HTMLMediaElement): void {
  releaseElementGain(element)
  playMediaElement(element)
}

function buildGraph(element: HTMLMediaElement, original: MediaStream, volume: number): ElementGain {
  const context = new AudioContext()
  const keep = new Audio()
  try {
    const source = context.createMediaStreamSource(new MediaStream(original.getAudioTracks()))
    const gain = new GainNode(context, { gain: volume / 2 })
    const limiter = new WaveShaperNode(context, { curve: softClipCurve(), oversample: '2x' })
    const output = context.createMediaStreamDestination()
    source.connect(gain).connect(limiter).connect(output)
    const [generated] = output.stream.getAudioTracks()
    if (!generated) throw new Error('screen gain output unavailable')
    keep.muted = keep.autoplay = keep.hidden = true
    keep.volume = 0
    keep.setAttribute('playsinline', '')
    keep.srcObject = original
    document.body.append(keep)
    playMediaElement(keep)
    const playback = new MediaStream([...original.getVideoTracks(), generated])
    const nodes = [source, gain, limiter, output]
    context.onstatechange = () => {
      if (context.state !== 'running' && element.srcObject === playback) releaseAndPlay(element)
    }
    return { context, gain, nodes, original, playback, generated, keep, starting: false }
  } catch (error) {
    removeKeep(keep)
    context.close().catch(() => {})
    throw error
  }
}

/** The louder sound takes over, once the audio engine runs. */
function switchOver(element: HTMLMediaElement, graph: ElementGain): void {
  const { context, original, playback } = graph
  if (elementGainGraphs.get(element) !== graph || context.state !== 'running') return
  clearTimeout(graph.fallback)
  if (element.srcObject !== original && element.srcObject !== playback) return releaseElementGain(element)
  element.volume = 1
  if (element.srcObject === playback) return
  element.srcObject = playback
  playMediaElement(element)
}

async function start(element: HTMLMediaElement, graph: ElementGain): Promise<void> {
  const isStill = () => elementGainGraphs.get(element) === graph
  graph.starting = true
  element.volume = 1
  graph.fallback = setTimeout(() => {
    if (isStill() && graph.context.state !== 'running') releaseAndPlay(element)
  }, START_MS)
  try {
    await graph.context.resume()
    switchOver(element, graph)
  } catch {
    if (isStill()) releaseAndPlay(element)
  } finally {
    graph.starting = false
  }
}

/** How loud an element plays, from 0 to 2. Above 1 its sound takes a way through a gain, where the browser has one. */
function setElementGain(element: HTMLMediaElement, wanted: number): void {
  const volume = clampElementVolume(wanted)
  let graph = elementGainGraphs.get(element)
  if (graph && element.srcObject !== graph.playback && element.srcObject !== graph.original) {
    releaseElementGain(element)
    graph = undefined
  }
  if (volume <= 1) {
    const wasBoosted = graph && element.srcObject === graph.playback
    releaseElementGain(element)
    element.volume = volume
    if (wasBoosted) playMediaElement(element)
    return
  }
  if (!graph) {
    const stream = elementMediaStream(element)
    element.volume = 1
    if (!stream?.getAudioTracks().some(({ readyState }) => readyState === 'live')) return
    try {
      graph = buildGraph(element, stream, volume)
    } catch {
      return // no audio engine: as loud as it comes
    }
    elementGainGraphs.set(element, graph)
  }
  graph.gain.gain.setTargetAtTime(volume / 2, graph.context.currentTime, GLIDE_S)
  if (graph.context.state === 'running') switchOver(element, graph)
  else if (!graph.starting) void start(element, graph)
}

export const setElementVolume = (element: HTMLMediaElement, volume: number): void =>
  setElementGain(element, clampElementVolume(volume))
