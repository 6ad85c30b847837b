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
  compact?: boolean
  className?: string
}

export function AssistantRobot(_props: AssistantRobotProps) {
  return null
}
