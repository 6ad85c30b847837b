import { useState } from 'react'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { Button } from '@/look/controls/Button'
import { Progress } from '@/look/controls/Progress'
import type { ConnectionStatus } from '@/settings/status/connectionStatus'
import { cancelUpdateCountdown, installUpdateNow } from '@/settings/status/installCountdown'
import { useStatusStore } from '@/settings/status/statusStore'
import { statusShowsUpdate, updateFailureText } from '@/settings/status/statusTexts'
import { checkForUpdates, startUpdateDownload } from '@/settings/updates/updateActions'
import { kickReconnect } from '@/xmpp/session/connect'

const OUTCOMES = {
  checking: 'Проверяем обновления…',
  current: 'Установлена последняя версия',
  available: 'Доступно обновление',
  failed: 'Не удалось проверить обновления. Попробуйте ещё раз.',
}

function reconnect(): void {
  useStatusStore.getState().note('net', 'Повтор подключения по нажатию')
  kickReconnect('retry')
}

interface UpdateActionsProps {
  status: ConnectionStatus
  /** There is an account to connect. */
  canReconnect: boolean
}

/** What the user can do about the connection and about updates. */
export function UpdateActions({ status, canReconnect }: UpdateActionsProps) {
  const [outcome, setOutcome] = useState<keyof typeof OUTCOMES>()
  const stored = useStatusStore(({ update }) => update)
  const readyVer = useStatusStore((state) => state.readyVer)
  const countdown = useStatusStore((state) => state.countdown)
  const update = statusShowsUpdate(status) ? status.update : null
  const phase = update?.phase
  const checking = outcome === 'checking' || stored.status === 'checking'
  const failure = updateFailureText(stored, readyVer)
  const told = outcome && !update && (!failure || checking) ? OUTCOMES[outcome] : ''
  const onAndroid = platformBridge()?.platform === 'android'

  const check = async () => {
    setOutcome('checking')
    setOutcome(await checkForUpdates())
  }
  return (
    <>
      {phase === 'downloading' && (
        <Progress hideLabel label="Загрузка обновления" value={(update?.percent ?? 0) / 100} />
      )}
      <div className="ui-buttons passport-actions">
        {phase === 'available' && (
          <Button kind="filled" icon="download" onClick={() => void startUpdateDownload()}>
            Обновить
          </Button>
        )}
        {phase === 'ready' && countdown === null && (
          <Button kind="filled" icon="download" onClick={() => void installUpdateNow()}>
            {onAndroid ? 'Установить' : 'Перезапустить'}
          </Button>
        )}
        {countdown !== null && (
          <Button onClick={cancelUpdateCountdown}>
            {onAndroid ? 'Установка' : 'Перезапуск'} через {countdown} · Погодите
          </Button>
        )}
        {canReconnect && (status.state === 'offline' || status.state === 'connecting') && (
          <Button icon="refresh" onClick={reconnect}>
            Повторить подключение
          </Button>
        )}
        {phase !== 'downloading' && phase !== 'ready' && (
          <Button small kind="plain" icon="refresh" disabled={checking} onClick={() => void check()}>
            {checking ? 'Проверяем…' : 'Проверить обновление'}
          </Button>
        )}
      </div>
      <p className="passport-outcome" role="status">
        {told || failure}
      </p>
    </>
  )
}
