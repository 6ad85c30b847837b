import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useModuleContext } from '@/core/host/hostAdapter'
import { dismissNotice } from '@/domvara/people/ownName'
import { ChannelRail } from '@/domvara/screen/ChannelRail'
import { ChannelView } from '@/domvara/screen/ChannelView'
import { PasswordPrompt } from '@/domvara/screen/PasswordPrompt'
import { newScreenView, useView, useViewField, ViewContext } from '@/domvara/screen/screenView'
import { useShuttle } from '@/domvara/screen/useShuttle'
import { getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'
import { stopTalking } from '@/domvara/voice/transmission'
import { Button } from '@/look/controls/Button'
import { EmptyState } from '@/look/controls/EmptyState'
import { Notice } from '@/look/controls/Notice'
import '@/domvara/cards/cards.css'
import '@/domvara/stage/stage.css'
import './household.css'

/** The stored choice between push-to-talk and an open microphone goes into the record. */
function useOpenMicSetting(): void {
  const { settings } = useModuleContext()
  useEffect(() => {
    const take = (value: unknown) => {
      const openMic = value === true
      if (openMic === getShuttleState().openMic) return
      setShuttleState({ openMic })
      if (!openMic) stopTalking()
    }
    take(settings.get('openMic'))
    return settings.subscribe((key, value) => key === 'openMic' && take(value))
  }, [settings])
}

/** What the last action answered. Always there, so that screen readers hear of what comes into it. */
function ReportLine() {
  const { page } = useView()
  const [said] = useViewField('said')
  const line = useRef<HTMLDivElement>(null)
  const height = useRef(0)
  // Browsers hold a page still when something comes in above what is seen, but not at its very top.
  useLayoutEffect(() => {
    if (!line.current || !page.current) return
    const grown = line.current.offsetHeight - height.current
    height.current += grown
    if (page.current.scrollTop === 0 && grown > 0) page.current.scrollTo(0, grown)
  }, [page, said])
  return (
    <div ref={line} className="household-report" aria-live="polite">
      {said && (
        <div className="household-said">
          <Notice tone={said.failed ? 'error' : 'ok'}>{said.message}</Notice>
        </div>
      )}
    </div>
  )
}

function Notices() {
  const { transport, djLost, notice } = useShuttle((state) => ({
    transport: state.transport,
    djLost: state.djLost,
    notice: state.notice,
  }))
  return (
    <>
      {!transport && (
        <Notice title="Связи между окнами нет.">
          Эта среда не даёт окнам канала между собой, поэтому каюты работают только в одном окне.
        </Notice>
      )}
      {djLost && (
        <Notice tone="error" title="Связь со тремзором оборвалась.">
          Окно, которое вело плеер, не отвечает больше 10 секунд. Знак можно взять себе.
        </Notice>
      )}
      {notice && (
        <Notice
          action={
            <Button small kind="plain" onClick={dismissNotice}>
              Скрыть
            </Button>
          }
        >
          {notice}
        </Notice>
      )}
    </>
  )
}

function MainColumn() {
  const [askedFor] = useViewField('askedFor')
  const { channel, persisted } = useShuttle((state) => ({
    channel: state.channels.find(({ id }) => id === state.channelId),
    persisted: state.persisted,
  }))
  return (
    <div className="household-main" aria-live="polite">
      <Notices />
      {askedFor !== null && <PasswordPrompt key={askedFor} channelId={askedFor} />}
      {channel ? (
        <ChannelView key={channel.id} channel={channel} />
      ) : (
        <EmptyState
          icon="room"
          title="Выберите каюту"
          text="В каюте есть голос, демонстрация экрана и общая очередь музыки."
        />
      )}
      {!persisted && (
        <p className="ui-hint">Хранилище модуля недоступно: свои каюты, пароли и имя живут до перезапуска.</p>
      )}
    </div>
  )
}

function Household() {
  useOpenMicSetting()
  const { page } = useView()
  const isInChannel = useShuttle(({ channels, channelId }) => channels.some(({ id }) => id === channelId))
  return (
    <div ref={page} className={isInChannel ? 'household household-inside' : 'household'}>
      <ReportLine />
      <div className="household-columns">
        <ChannelRail />
        <MainColumn />
      </div>
    </div>
  )
}

/** The rooms of a household. */
export function ShuttleScreen() {
  const active = useShuttle((state) => state.active)
  const [view] = useState(newScreenView)
  if (!active)
    return (
      <EmptyState
        icon="room"
        title="Шаттл не запущен"
        text="Runtime Domvara не активирован ядром. Если на экране выше есть сообщение об ошибке – повторите загрузку сервиса."
      />
    )
  return (
    <ViewContext value={view}>
      <Household />
    </ViewContext>
  )
}
