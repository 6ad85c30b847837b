import { type ComponentType, memo, useEffect, useState } from 'react'
import { callRouteIcon, isCallAudioSupported, type RouteWord } from '@/calls/sound/callRoute'
import { CallButton } from '@/callui/CallButton'
import { useRouteChoice } from '@/callui/pickers/useRouteChoice'
import { loadCabinAudioControls } from '@/callui/ports'
import { showMissingPart } from '@/core/notify/showFailure'
import { detectPlatform } from '@/core/platform/detect'
import { Row } from '@/look/controls/Row'
import { Dialog } from '@/look/dialogs/Dialog'
import { Icon, type IconName } from '@/look/icons/Icon'
import './picker.css'

type Variant = 'call' | 'cabin'

const LABELS: Record<RouteWord, string> = {
  bt: 'Bluetooth-наушники',
  wired: 'Проводные наушники',
  earpiece: 'Разговорный динамик',
  speaker: 'Громкая связь',
}

const WORDS = {
  call: {
    caption: 'ЗВУК РЯДОМ',
    title: 'Куда выводить звук',
    automatic: 'Автоматически',
    hint: 'Подключённые наушники в приоритете',
  },
  cabin: {
    caption: 'ОБОРУДОВАНИЕ КАЮТЫ',
    title: 'Звук и устройства',
    automatic: 'По умолчанию в системе',
    hint: 'Маршрут связи устройства',
  },
}

/** The button that leads the sound elsewhere, where that is possible. */
export const AudioOutputSlot = memo(function AudioOutputSlot({ variant = 'call' }: { variant?: Variant }) {
  return (variant === 'cabin' || isCallAudioSupported()) && <AudioOutputPicker variant={variant} />
})

export function AudioOutputPicker({ variant = 'call' }: { variant?: Variant }) {
  const [open, setOpen] = useState(false)
  const choice = useRouteChoice()
  const [icon, label] =
    variant === 'call'
      ? ([callRouteIcon(choice.current), `Вывод звука: ${LABELS[choice.current]}`] as const)
      : (['settings-gear', 'Настройки каюты: звук, микрофон и камера'] as const)
  const show = () => {
    setOpen(true)
    void choice.refresh()
  }
  const close = () => {
    setOpen(false)
    choice.stop()
  }
  return (
    <>
      <CallButton icon={icon} label={label} aria-haspopup="dialog" aria-expanded={open} onClick={show} />
      {open && <OutputDialog variant={variant} choice={choice} onClose={close} />}
    </>
  )
}

interface OutputDialogProps {
  variant: Variant
  choice: ReturnType<typeof useRouteChoice>
  onClose: () => void
}

function OutputDialog({ variant, choice, onClose }: OutputDialogProps) {
  const { route, current, notice, switching, choose } = choice
  const words = WORDS[variant]
  const android = detectPlatform() === 'android'
  const routes = [...new Set(route.available)]
  const row = (icon: IconName, title: string, pressed: boolean, word: RouteWord | null, hint?: string) => (
    <Row
      key={title}
      leading={<Icon name={icon} size={22} />}
      title={title}
      detail={hint}
      selected={pressed}
      disabled={switching}
      onClick={() => void choose(word)}
    >
      {pressed && <Icon name="check" className="call-route-tick" />}
    </Row>
  )
  return (
    <Dialog
      low
      focusClose
      title={
        <span className="call-picker-title">
          <small>{words.caption}</small>
          {words.title}
        </span>
      }
      label={words.title}
      closeLabel="Закрыть настройки звука"
      onClose={onClose}
    >
      {(android || variant === 'call') && (
        <>
          <p className="call-picker-note">
            <Icon name={callRouteIcon(current)} size={18} /> Сейчас: {LABELS[current]}
          </p>
          <div className="call-routes" role="group" aria-label="Аудиовыход">
            {row('refresh', words.automatic, route.user === null, null, words.hint)}
            {routes.map((word) => row(callRouteIcon(word), LABELS[word], word === current, word))}
          </div>
          {!routes.includes('bt') && (
            <p className="call-picker-note">
              Bluetooth-наушники появятся после подключения к телефону и разрешения доступа к ним.
            </p>
          )}
        </>
      )}
      {(android || variant === 'call') && (
        <p className="call-route-notice" role="status">
          {notice}
        </p>
      )}
      {variant === 'cabin' && <CabinControls nativeOutput={android} />}
    </Dialog>
  )
}

function CabinControls({ nativeOutput }: { nativeOutput: boolean }) {
  const [loaded, setLoaded] = useState<{ Controls: ComponentType<{ nativeOutput: boolean }> | null }>()
  useEffect(() => {
    loadCabinAudioControls().then(
      (Controls) => setLoaded({ Controls }),
      (error: unknown) => {
        showMissingPart(error)
        setLoaded({ Controls: null })
      },
    )
  }, [])
  if (!loaded) return <p role="status">Открываем настройки…</p>
  return loaded.Controls && <loaded.Controls nativeOutput={nativeOutput} />
}
