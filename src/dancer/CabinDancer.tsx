import { useEffect, useEffectEvent, useRef } from 'react'
import { type Dance, startDance } from '@/dancer/danceLoop'
import type { MoveName } from '@/dancer/moves/moveName'
import type { DanceFloor } from '@/dancer/stage/stageLayout'
import type { DanceStyle } from '@/music/tags/danceStyle'

export interface CabinDancerProps {
  /** 0 to 1: how much the music moves them. */
  intensity?: number
  /** The cabin's own queue plays here. */
  queue?: boolean
  /** The names of those who dance, ten at most; without a list it is one who has none. */
  dancers?: readonly string[]
  /** Where in the view there is room for them; without one they have all of it. */
  floor?: DanceFloor
  /** The song that plays, as far as somebody knows it. */
  recognizedTrack?: { style?: DanceStyle }
  onStyleChange?: (style: DanceStyle) => void
  /** Dances at 120 beats a minute without any music. */
  demo?: boolean
  demoStyle?: DanceStyle
  demoMove?: MoveName
  demoDuet?: boolean
  demoStartBeat?: number
}

const NOBODY = ['']

/** Lies behind everything else in the view around it, one dancer for each name. */
export function CabinDancer(props: CabinDancerProps) {
  const { demo = false, demoStyle, demoMove, demoDuet, demoStartBeat, dancers = NOBODY, floor } = props
  const place = useRef<HTMLDivElement>(null)
  const dance = useRef<Dance>(undefined)
  const wishes = useEffectEvent(() => ({
    names: dancers,
    floor,
    intensity: props.intensity ?? 1,
    queue: props.queue ?? true,
    recognized: props.recognizedTrack?.style,
  }))
  const tellStyle = useEffectEvent((style: DanceStyle) => props.onStyleChange?.(style))
  useEffect(() => {
    if (!place.current) return undefined
    const demonstration = { running: demo, style: demoStyle, move: demoMove, duet: demoDuet, startBeat: demoStartBeat }
    const started = startDance(
      place.current,
      () => wishes(),
      (style) => tellStyle(style),
      demonstration,
    )
    dance.current = started
    return () => {
      dance.current = undefined
      started.end()
    }
  }, [demo, demoStyle, demoMove, demoDuet, demoStartBeat])
  const names = dancers.join('\n')
  useEffect(() => dance.current?.refresh(), [names, floor])
  return <div ref={place} aria-hidden />
}
