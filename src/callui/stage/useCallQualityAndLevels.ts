import { useEffect, useState } from 'react'
import { callController } from '@/calls/lifecycle/callController'
import type { CallSession } from '@/calls/lifecycle/callSession'
import { classifyCallSample, FIRST_QUALITY, type QualitySample, stepCallQuality } from '@/callui/stage/callQuality'
import type { CallQuality } from '@/callui/stage/callScene'
import { CALL_QUALITY_POLL_MS, VoiceMeter } from '@/callui/stage/VoiceMeter'
import { detectPlatform } from '@/core/platform/detect'
import { windowMode } from '@/core/window/windowMode'

interface Levels {
  quality: CallQuality
  /** The peer's voice and the own one, from 0 to 1. Always the same functions. */
  readLevel: () => number
  readMyLevel: () => number
}

/** Phones have no power to spare for listening. */
function makeEars(): AudioContext | undefined {
  if (detectPlatform() === 'android' || typeof AudioContext === 'undefined') return undefined
  try {
    const context = new AudioContext()
    void context.resume().catch(() => {})
    return context
  } catch {
    return undefined
  }
}

/** Judges the call's connection and hears who speaks, for as long as somebody sees it. */
export function useCallQualityAndLevels(
  session: Pick<CallSession, 'id' | 'state'> | null,
  remote: MediaStream | undefined,
  enabled: boolean,
  local?: MediaStream,
): Levels {
  const [quality, setQuality] = useState<CallQuality>('good')
  const [peer] = useState(() => new VoiceMeter())
  const [own] = useState(() => new VoiceMeter())
  const id = session?.id
  const measuring = enabled && (session?.state === 'active' || session?.state === 'connecting')

  useEffect(() => {
    if (!measuring) return undefined
    let previous: QualitySample | undefined
    let state = FIRST_QUALITY
    let stopped = false
    const tick = async () => {
      if (windowMode() !== 'shown') return
      const summary = await callController.peekStats()
      if (!summary || stopped) return
      state = stepCallQuality(state, classifyCallSample(previous, summary), performance.now())
      previous = summary
      setQuality(state.quality)
      peer.tell(summary.remoteAudioLevel)
      own.tell(summary.localAudioLevel)
    }
    void tick()
    const timer = setInterval(() => void tick(), CALL_QUALITY_POLL_MS)
    return () => {
      stopped = true
      clearInterval(timer)
      setQuality('good')
      peer.reset()
      own.reset()
    }
  }, [measuring, id, peer, own])

  useEffect(() => {
    if (!measuring) return undefined
    const context = makeEars()
    const follow = () => peer.listen(context, remote)
    follow()
    own.listen(context, local)
    // The stream is put together by the program itself, and then it tells nobody of another track.
    const timer = setInterval(follow, CALL_QUALITY_POLL_MS)
    return () => {
      clearInterval(timer)
      peer.deafen()
      own.deafen()
      void context?.close().catch(() => {})
    }
  }, [measuring, id, remote, local, peer, own])

  return { quality, readLevel: peer.read, readMyLevel: own.read }
}
