import { type KeyboardEvent, useEffect, useState } from 'react'
import { ScreenPicker } from '@/callui/pickers/ScreenPicker'
import { useModuleContext } from '@/core/host/hostAdapter'
import { VoiceSettingsPanel } from '@/domvara/cards/VoiceSettingsPanel'
import { unlockSound } from '@/domvara/player/unlockSound'
import { shareShuttleScreen, startCamera } from '@/domvara/ports'
import { useView, useViewField } from '@/domvara/screen/screenView'
import { useShuttle, useShuttleMedia } from '@/domvara/screen/useShuttle'
import { DONE } from '@/domvara/state/shuttleResult'
import { stopCamera, stopShuttleScreen } from '@/domvara/voice/captures'
import { setDeafened, startTalking, stopMicrophone, stopTalking } from '@/domvara/voice/transmission'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { Disclosure } from '@/look/controls/Disclosure'
import { Progress } from '@/look/controls/Progress'
import { Switch } from '@/look/controls/Switch'

/** Changes many times a second, by itself. */
function MicrophoneLevel() {
  const level = useShuttle(({ micLevel }) => Math.round(micLevel * 100))
  return <Progress label="Уровень микрофона" hideLabel value={level / 100} />
}

const isFreshSpace = ({ key, repeat }: KeyboardEvent) => key === ' ' && !repeat

/**
 * Whoever lets go by whatever way is no longer heard. An older message goes only then: the page would move up, and the
 * button slip away from the finger.
 */
function TalkButton() {
  const { report } = useView()
  const { openMic, onAir } = useShuttle((state) => ({
    openMic: state.openMic,
    onAir: state.participants.some((person) => person.self && person.onAir),
  }))
  const form = { kind: 'filled', wide: true, 'aria-pressed': onAir, className: 'household-talk' } as const
  useEffect(() => (onAir && !openMic ? () => report(DONE) : undefined), [onAir, openMic, report])
  useEffect(() => stopTalking, []) // another screen opened while the button was held
  const talk = async () => {
    const answer = await startTalking()
    if (!answer.ok) report(answer)
  }
  if (openMic)
    return (
      <Button
        {...form}
        icon={onAir ? 'mic' : 'mic-off'}
        onClick={() => (onAir ? stopMicrophone() : report(startTalking()))}
      >
        {onAir ? 'Выключить микрофон' : 'Включить микрофон'}
      </Button>
    )
  return (
    <Button
      {...form}
      icon="mic"
      onPointerDown={(event) => event.button === 0 && void talk()}
      onPointerUp={stopTalking}
      onPointerLeave={stopTalking}
      onPointerCancel={stopTalking}
      onKeyDown={(event) => isFreshSpace(event) && void talk()}
      onKeyUp={(event) => event.key === ' ' && stopTalking()}
      onBlur={stopTalking}
      onContextMenu={(event) => event.preventDefault()}
    >
      {onAir ? 'Говорите…' : 'Зажмите, чтобы говорить'}
    </Button>
  )
}

function CameraButtons() {
  const { report } = useView()
  const cameraOn = useShuttle((state) => state.cameraOn)
  const [facing, setFacing] = useViewField('facing')
  const flip = () => {
    const other = facing === 'user' ? 'environment' : 'user'
    setFacing(other)
    report(startCamera(other))
  }
  return (
    <>
      <Button
        small
        icon="video"
        aria-pressed={cameraOn}
        onClick={() => (cameraOn ? stopCamera() : report(startCamera(facing)))}
      >
        {cameraOn ? 'Выключить камеру' : 'Включить камеру'}
      </Button>
      {cameraOn && (
        <Button small icon="camera-flip" onClick={flip}>
          Сменить камеру
        </Button>
      )}
    </>
  )
}

function ScreenButton() {
  const { report } = useView()
  const screenOn = useShuttle((state) => state.screenOn)
  const [picking, setPicking] = useState(false)
  return (
    <>
      <Button
        small
        icon={screenOn ? 'screen-stop' : 'screen-share'}
        aria-pressed={screenOn}
        onClick={() => (screenOn ? stopShuttleScreen() : setPicking(true))}
      >
        {screenOn ? 'Остановить трансляцию' : 'Показать экран'}
      </Button>
      {picking && (
        <ScreenPicker
          onClose={() => setPicking(false)}
          onStart={(choice) => {
            setPicking(false)
            report(shareShuttleScreen(choice))
          }}
        />
      )}
    </>
  )
}

function ReachLine() {
  const connected = useShuttleMedia((media) => media.connected)
  const isLinked = useShuttle(({ link }) => link.mode === 'livekit' && link.status === 'connected')
  const unheard = isLinked
    ? 'Подключаем голос каюты…'
    : 'Без сервера голос не передаётся: вы слышите только уровень своего микрофона.'
  return <p className="ui-hint">{connected ? 'Голос идёт всем в каюте через сервер шаттла.' : unheard}</p>
}

/** How the user is heard and seen. */
export function VoiceCard() {
  const { settings } = useModuleContext()
  const audioBlocked = useShuttleMedia((media) => media.audioBlocked)
  const { openMic, isOpen, deafened } = useShuttle((state) => ({
    openMic: state.openMic,
    isOpen: state.mic !== 'off',
    deafened: state.deafened,
  }))
  return (
    <Card title="Рация и экран">
      <ReachLine />
      {audioBlocked && (
        <Button icon="speaker-loud" onClick={unlockSound}>
          Включить звук собеседников
        </Button>
      )}
      <MicrophoneLevel />
      <TalkButton />
      <div className="household-controls">
        {isOpen && (
          <Button small icon="mic-off" onClick={stopMicrophone}>
            Отпустить микрофон
          </Button>
        )}
        <Button
          small
          icon={deafened ? 'headphones-off' : 'headphones'}
          aria-pressed={deafened}
          onClick={() => setDeafened(!deafened)}
        >
          {deafened ? 'Наушники выкл.' : 'Выключить наушники'}
        </Button>
        <CameraButtons />
        <ScreenButton />
      </div>
      <Switch
        label="Открытый микрофон вместо рации"
        checked={openMic}
        onChange={(on) => void settings.set('openMic', on)}
      />
      <Disclosure title="Настройки голоса и камеры">
        <VoiceSettingsPanel />
      </Disclosure>
    </Card>
  )
}
