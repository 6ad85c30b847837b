import type { CallState } from '@/calls/lifecycle/callSession'

/** What the particles of a call show. */
export type CallScene = 'tether' | 'winding' | 'ripple' | 'nebula' | 'saturn' | 'erosion' | 'dust'

export type CallQuality = 'good' | 'poor'

interface CallCondition {
  state: CallState | 'idle'
  iceState?: RTCIceConnectionState
  /** Both could talk at some time. */
  everActive: boolean
  quality: CallQuality
  error?: string
}

export function callSceneForState({ state, iceState, everActive, quality, error }: CallCondition): CallScene {
  if (state === 'connecting') return everActive ? 'ripple' : 'winding'
  if (state === 'active') {
    if (everActive && (iceState === 'disconnected' || iceState === 'checking')) return 'ripple'
    return quality === 'poor' ? 'nebula' : 'saturn'
  }
  if (state === 'ended') return everActive && !error ? 'erosion' : 'dust'
  return state === 'failed' ? 'dust' : 'tether'
}
