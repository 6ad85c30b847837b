import { useLayoutEffect, useRef, useState } from 'react'
import { displayAudioRestrictable } from '@/calls/capture/captureSupport'
import { ScreenSources } from '@/callui/pickers/ScreenSources'
import {
  isSoundOn,
  isSoundReady,
  screenChoice,
  type ScreenShareChoice,
  type ShareMode,
  type ShareResolution,
  type ShareSoundState,
  type SourceKind,
  soundSource,
  sourcesOfKind,
} from '@/callui/pickers/screenChoice'
import { type LoadSources, useAudioApps, useShareSources } from '@/callui/pickers/shareLists'
import { ShareQuality } from '@/callui/pickers/ShareQuality'
import { ShareSound } from '@/callui/pickers/ShareSound'
import { detectPlatform } from '@/core/platform/detect'
import { Button } from '@/look/controls/Button'
import { Dialog } from '@/look/dialogs/Dialog'
import { Icon } from '@/look/icons/Icon'
import './picker.css'

interface ScreenPickerProps {
  /** The caller then takes the picker off the page. */
  onStart: (choice: ScreenShareChoice) => void
  onClose: () => void
  /** Only while a screen is shown. */
  onStop?: () => void
  /** Without it, or when it answers null, the system lets the user choose. */
  loadSources?: LoadSources
  /** Whether the device's sound may go along. */
  sound?: boolean
}

/** Which screen or window is shown, how, and with which sound. */
export function ScreenPicker({ onStart, onClose, onStop, loadSources, sound: mayHaveSound }: ScreenPickerProps) {
  const [sound] = useState(mayHaveSound ?? displayAudioRestrictable())
  const { sources, failed, reload } = useShareSources(loadSources)
  const [kind, setKind] = useState<SourceKind>('screen')
  const [sourceId, setSourceId] = useState<string>()
  const [quality, setQuality] = useState({
    mode: 'motion' as ShareMode,
    high: true,
    resolution: '1080p' as ShareResolution,
    frameRate: 30,
  })
  const [heard, setHeard] = useState<ShareSoundState>({
    wanted: sound,
    separate: false,
    inputId: '',
    mode: 'system',
    appTokens: [],
  })
  const [soundRound, setSoundRound] = useState(0)
  const apps = useAudioApps(sound, soundRound)

  const android = detectPlatform() === 'android'
  // A window of the browser's own chooser comes without a sound that could be told from ours.
  const silent = sources === null && kind === 'window'
  const soundOn = isSoundOn(apps, heard) && !silent
  const soundReady = isSoundReady(apps, heard, sound && soundOn)
  const chosen = sourcesOfKind(sources, kind).find(({ id }) => id === sourceId)
  const wished = screenChoice(quality.mode, quality.high, quality.resolution, quality.frameRate, soundOn, sound)
  const settings = android && wished.resolution === 'source' ? { ...wished, resolution: '1080p' as const } : wished
  const start = (source = chosen) =>
    onStart({
      ...settings,
      ...(settings.audio && soundSource(apps, heard)),
      surface: kind === 'window' ? 'window' : 'monitor',
      requireOwnAudioRestriction: true,
      ...(sources && source && { sourceId: source.id }),
    })

  const body = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    body.current?.closest<HTMLElement>('[role="dialog"]')?.focus({ preventScroll: true })
  }, [])
  const listed = sources !== null && detectPlatform() === 'desktop'
  return (
    <Dialog
      title={
        <span className="call-picker-title">
          <small>В общем пространстве</small>
          Демонстрация экрана
        </span>
      }
      label="Демонстрация экрана"
      closeLabel="Закрыть выбор демонстрации"
      onClose={onClose}
      roomy={listed}
      wide={!listed}
      low={!listed}
      actions={
        <>
          <p className="call-picker-chosen" role="status">
            <Icon name={chosen ? 'check' : 'monitor'} size={18} />
            <bdi>
              {chosen?.name ??
                (android
                  ? 'Выберите экран телефона'
                  : sources === null
                    ? 'Выбор источника в браузере'
                    : 'Выберите окно или экран')}
            </bdi>
          </p>
          <Button kind="plain" onClick={onClose}>
            Отмена
          </Button>
          {onStop && (
            <Button icon="screen-stop" onClick={onStop}>
              Остановить
            </Button>
          )}
          <Button
            kind="filled"
            icon="screen-share"
            disabled={!soundReady || failed || (sources !== null && !chosen)}
            onClick={() => start()}
          >
            Начать трансляцию
          </Button>
        </>
      }
    >
      <div ref={body} className={`call-picker${listed ? ' call-picker-beside' : ''}`}>
        <ScreenSources
          android={android}
          sources={sources}
          failed={failed}
          kind={kind}
          chosen={chosen?.id}
          guide={apps === 'none' && sound && soundOn}
          onKind={(next) => {
            setKind(next)
            setSourceId(undefined)
          }}
          onChoose={setSourceId}
          onStart={(source) => soundReady && start(source)}
          onReload={() => {
            setSourceId(undefined)
            reload()
          }}
        />
        <section className="call-picker-options" aria-label="Параметры демонстрации">
          <ShareQuality android={android} quality={quality} settings={settings} onChange={setQuality} />
          {sound && (
            <ShareSound
              android={android}
              silent={silent}
              on={soundOn}
              apps={apps}
              state={heard}
              onChange={(change) => setHeard((state) => ({ ...state, ...change }))}
              round={soundRound}
              onReload={() => {
                setSoundRound(soundRound + 1)
                setHeard((state) => ({ ...state, appTokens: [] }))
              }}
            />
          )}
        </section>
      </div>
    </Dialog>
  )
}
