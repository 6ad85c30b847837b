import { useEffect, useRef } from 'react'
import { pressable } from '@/callui/press'
import type { CallScene } from '@/callui/stage/callScene'
import { changeScene, newCallStage, stageParticleCount, stepCallStage } from '@/callui/stage/callStageState'
import type { CallStageState } from '@/callui/stage/callStageState'
import { drawCallStage } from '@/callui/stage/drawCallStage'
import { animateCanvas } from '@/look/canvas/animateCanvas'
import { reducedMotion } from '@/look/canvas/motion'
import { useThemeSnapshot } from '@/look/canvas/themeSnapshot'
import './stage.css'

interface CallStageProps {
  scene: CallScene
  /** The voices of the peer and of the user, from 0 to 1; asked at each frame. */
  readLevel: () => number
  readMyLevel?: () => number
  peerLabel?: string
  small?: boolean
  label?: string
  expanded?: boolean
  /** Without one it is only a picture. */
  onTap?: () => void
  /** Tab passes it by: something else is more urgent. */
  skipped?: boolean
}

const silent = () => 0

/** The moving picture of a call. A press opens what else the call can do. */
export function CallStage(props: CallStageProps) {
  const { scene, readLevel, readMyLevel = silent, peerLabel = '', small = false, label, expanded, onTap } = props
  const canvas = useRef<HTMLCanvasElement>(null)
  const kept = useRef<CallStageState>(undefined)
  const theme = useThemeSnapshot()
  const { motionScale } = theme

  useEffect(() => {
    if (!canvas.current) return undefined
    const n = stageParticleCount(small, motionScale)
    const stage = kept.current?.n === n ? kept.current : newCallStage(n, scene)
    kept.current = stage
    stage.peerLabel = peerLabel
    changeScene(stage, scene, motionScale === 0 || reducedMotion().matches)
    let [width, height] = [1, 1]
    return animateCanvas(canvas.current, {
      sharpness: 2,
      longestStep: 0.1,
      resize: (wide, high) => void ([width, height] = [wide, high]),
      draw(pen, seconds) {
        if (seconds > 0) stepCallStage(stage, seconds, motionScale < 1 ? 0.6 : 1, readLevel(), readMyLevel())
        drawCallStage(pen, width, height, stage, theme)
      },
    })
  }, [scene, small, theme, motionScale, peerLabel, readLevel, readMyLevel])

  return (
    <div
      {...(onTap && pressable(label, expanded, onTap))}
      {...(props.skipped && { tabIndex: -1 })}
      className={`call-scene${small ? ' call-scene-small' : ''}`}
      data-scene={scene}
    >
      <canvas ref={canvas} aria-hidden />
    </div>
  )
}
