import type { IconName } from '@/look/icons/Icon'
import { CallButton } from '@/callui/CallButton'
import type { CallActions } from '@/callui/window/callActions'
import type { CallCardState } from '@/callui/window/callCard'

/** What else can be done with the picture. */
export interface PictureActions {
  /** Into a window of its own. */
  open: () => void
  /** The picture alone, without the card. */
  fullscreen: () => void
}

interface CallFunction {
  /** Stays the same while the label changes: the focus stays on its button. */
  key: string
  icon: IconName
  label: string
  run: (card: Element | null) => void
  pressed?: boolean
  /** The others close behind it. */
  stays?: boolean
}

export const flipLabel = ({ facing }: Pick<CallCardState, 'facing'>): string =>
  facing === 'user' ? 'На основную камеру' : 'На фронтальную камеру'

function functionsOf(card: CallCardState, act: CallActions, picture?: PictureActions): CallFunction[] {
  const { canReport, reportOpen, mirror, fullscreen, camOn, hasVideo, flipInRow } = card
  const all: (CallFunction | false | undefined)[] = [
    canReport && {
      key: 'report',
      icon: 'log',
      label: reportOpen ? 'Скрыть отчёт о звонке' : 'Отчёт о звонке',
      run: act.toggleReport,
      pressed: reportOpen,
      stays: true,
    },
    camOn && {
      key: 'mirror',
      icon: 'mirror',
      label: mirror ? 'Не зеркалить своё превью' : 'Отзеркалить своё превью',
      run: act.toggleMirror,
      pressed: mirror,
      stays: true,
    },
    hasVideo && {
      key: 'fill',
      icon: fullscreen ? 'arrow-down' : 'fullscreen',
      label: fullscreen ? 'Свернуть звонок' : 'Развернуть звонок',
      run: act.toggleFullscreen,
    },
    hasVideo && picture && { key: 'window', icon: 'window', label: 'Видео в отдельное окно', run: picture.open },
    hasVideo &&
      picture && { key: 'screen', icon: 'monitor', label: 'Видео на весь экран без рамок', run: picture.fullscreen },
    camOn &&
      !flipInRow && { key: 'flip', icon: 'camera-flip', label: flipLabel(card), run: () => void act.flipCamera() },
  ]
  return all.filter((entry) => entry !== false && entry !== undefined)
}

/** Over a locked phone there may be none. */
export const hasFunctions = ({ canReport, camOn, hasVideo }: CallCardState): boolean => canReport || camOn || hasVideo

/** Between neighbours on their arc around the stage's middle. */
const STEP_DEGREES = 34
/** Its radius. In a low stage the buttons would lie under the words above it. */
const ARC = 'min(140px, 50cqh - 50%)'

interface CallFunctionsProps {
  card: CallCardState
  act: CallActions
  picture?: PictureActions
}

/** Opens with a press on the stage: around its middle, or as a row where a picture is shown. */
export function CallFunctions({ card, act, picture }: CallFunctionsProps) {
  const functions = functionsOf(card, act, picture)
  const place = (i: number) => {
    if (card.hasVideo) return undefined
    const angle = ((i - (functions.length - 1) / 2) * STEP_DEGREES * Math.PI) / 180
    return { translate: `calc(${ARC} * ${Math.sin(angle)}) calc(${ARC} * ${-Math.cos(angle)})` }
  }
  return (
    <div className={`call-fan${card.hasVideo ? ' call-fan-row' : ''}`} role="group" aria-label="Функции звонка">
      {functions.map(({ key, icon, label, pressed, run, stays }, i) => (
        <CallButton
          key={key}
          small
          icon={icon}
          label={label}
          pressed={pressed}
          style={place(i)}
          onClick={({ currentTarget }) => {
            run(currentTarget.closest('.call-card'))
            if (!stays) act.toggleFan()
          }}
        />
      ))}
    </div>
  )
}
