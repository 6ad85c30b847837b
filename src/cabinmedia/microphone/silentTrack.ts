/** What somebody sends who only listens: his connections have a place for a voice all the same. */
export function silentAudioTrack(): MediaStreamTrack | null {
  try {
    const context = new AudioContext()
    const source = new ConstantSourceNode(context)
    const gain = new GainNode(context, { gain: 0 })
    const destination = context.createMediaStreamDestination()
    source.connect(gain).connect(destination)
    source.start()
    const [track] = destination.stream.getAudioTracks()
    if (!track) return null
    const stop = track.stop.bind(track)
    track.stop = () => {
      stop()
      if (context.state !== 'closed') void context.close()
    }
    return track
  } catch {
    return null // no audio engine
  }
}
