import { type CSSProperties, useEffect, useRef } from 'react'
import { robotFaces } from '@/look/robot/robotFaces'
import { ROBOT_VIEW_BOX, robotCheekCenters, robotHead, robotLimbsPath, robotSeamPath } from '@/look/robot/robotShape'
import './robot.css'

export type AssistantPose =
  | 'idle'
  | 'hello'
  | 'attention'
  | 'search'
  | 'clarify'
  | 'result'
  | 'sleep'
  | 'laugh'
  | 'surprise'

interface AssistantRobotProps {
  pose?: AssistantPose
  /** A new one plays the pose's motion again. */
  motionKey?: number | string
  speaking?: boolean
  paused?: boolean
  /** For small sizes: thicker lines. */
  compact?: boolean
  className?: string
}

/** The style sheet takes the shape from the variable, so that one face moves into the next. */
const shape = (d: string) => ({ d, style: { '--tre-path': `path("${d}")` } as CSSProperties })

export function AssistantRobot({
  pose = 'idle',
  motionKey,
  speaking = false,
  paused = false,
  compact = false,
  className = '',
}: AssistantRobotProps) {
  const figure = useRef<SVGGElement>(null)
  const speaks = speaking && pose !== 'sleep'
  const [leftEye, rightEye, ownMouth] = robotFaces[pose === 'clarify' ? 'curious' : pose]
  const mouth = speaks ? robotFaces.speaking[2] : ownMouth

  useEffect(() => {
    const element = figure.current
    if (!element || motionKey === undefined || (pose !== 'hello' && pose !== 'laugh')) return
    element.style.animation = 'none'
    element.getBoundingClientRect() // only what the browser saw without its animation begins it again
    element.style.animation = ''
  }, [motionKey, pose])

  return (
    <svg
      viewBox={ROBOT_VIEW_BOX}
      fill="none"
      aria-hidden
      focusable="false"
      className={`assistant-robot ${className}`.trimEnd()}
      data-pose={pose}
      data-speaking={speaks || undefined}
      data-paused={paused || undefined}
      data-compact={compact || undefined}
    >
      <g ref={figure} className="assistant-robot-figure">
        <path className="assistant-robot-rods" d={robotLimbsPath} strokeLinecap="round" />
        <circle className="assistant-robot-head" cx={robotHead.x} cy={robotHead.y} r={robotHead.radius} />
        <path className="assistant-robot-seam" d={robotSeamPath} />
        <g className="assistant-robot-face">
          {robotCheekCenters.map(({ x, y }) => (
            <ellipse key={x} className="assistant-robot-cheek" cx={x} cy={y} rx="5.2" ry="2.7" />
          ))}
          <path className="assistant-robot-eye" {...shape(leftEye)} />
          <path className="assistant-robot-eye" {...shape(rightEye)} />
          <path className="assistant-robot-mouth" {...shape(mouth)} />
        </g>
      </g>
      <g key={motionKey} strokeLinecap="round" strokeLinejoin="round">
        <path className="assistant-robot-check" d="M148 24l5 5 9-10" />
        <path className="assistant-robot-searching" d="M62 86q-9-15-5-31" />
      </g>
    </svg>
  )
}
