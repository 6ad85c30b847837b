import { useState, useSyncExternalStore } from 'react'
import { isTresicSource, onTresicSource } from '@/cabinmedia/state/computerSoundFlag'
import { detectPlatform } from '@/core/platform/detect'
import { userErrorText } from '@/core/errorText'
import { showToast } from '@/core/notify/toast'
import { Button } from '@/look/controls/Button'
import { Select } from '@/look/controls/Field'
import { IconButton } from '@/look/controls/IconButton'
import { useBusy } from '@/look/controls/useBusy'
import { canCaptureAppSound, listSoundApps, type SoundApps } from '@/music/capture/appSources'
import { canCaptureTabSound } from '@/music/capture/tabSound'
import { loadMusicEngine } from '@/music/door'
import type { MusicEngine } from '@/music/engine'

interface SoundSourceProps {
  room: string
  voiceOn: boolean
  /** The user runs the music here. */
  allowStart: boolean
}

/** Plays the sound of another program or tab into the cabin. */
export function SoundSource({ room, voiceOn, allowStart }: SoundSourceProps) {
  const sending = useSyncExternalStore(onTresicSource, isTresicSource)
  const [busy, watch] = useBusy()
  const [error, setError] = useState('')
  const [apps, setApps] = useState<SoundApps['apps']>()
  const [token, setToken] = useState('')
  const [appOk, tabOk] = [canCaptureAppSound(), canCaptureTabSound()]
  if (!sending && !(allowStart && (appOk || tabOk))) return null

  const run = (work: (music: MusicEngine) => Promise<unknown>) => {
    setError('')
    watch(loadMusicEngine().then(work)).catch((failure: unknown) =>
      setError(userErrorText(failure, 'Не удалось передать звук')),
    )
  }
  const wishes = ({ snapshot }: MusicEngine) => ({ onNotice: showToast, room, mayHost: () => snapshot().isDj })
  const start = (work: (music: MusicEngine) => Promise<void>) => {
    if (voiceOn) run(work)
    else setError('Сначала войдите в голос каюты')
  }
  const loadApps = () =>
    run(async () => {
      setApps([])
      setToken('')
      const list = await listSoundApps()
      if (!list.supported) throw new Error('Захват звука приложений на этом устройстве недоступен')
      setApps(list.apps)
    })
  const toggleApps = () => {
    if (!apps) return loadApps()
    setApps(undefined)
    setError('')
  }
  return (
    <div className="tresic-source">
      {sending ? (
        <>
          <p role="status">Звук передаётся через TREsic</p>
          <Button small disabled={busy} icon="stop" onClick={() => run((music) => music.stopSoundCapture())}>
            Остановить передачу
          </Button>
        </>
      ) : tabOk ? (
        <>
          <Button
            small
            disabled={busy}
            icon="speaker"
            onClick={() => start((music) => music.startTabSoundCapture(wishes(music)))}
          >
            Звук вкладки
          </Button>
          <p className="ui-hint">Выберите вкладку с музыкой и включите передачу её звука.</p>
        </>
      ) : (
        <Button small disabled={busy} icon="speaker" aria-expanded={apps !== undefined} onClick={toggleApps}>
          Звук приложения
        </Button>
      )}
      {appOk && !sending && apps && (
        <>
          <div className="tresic-apps">
            <Select
              label="Приложение для передачи звука"
              value={token}
              disabled={busy}
              onChange={(event) => setToken(event.target.value)}
            >
              <option value="">{apps.length > 0 ? 'Выберите приложение' : 'Приложений нет'}</option>
              {apps.map((app) => (
                <option key={app.token} value={app.token}>
                  {app.name}
                </option>
              ))}
            </Select>
            <IconButton icon="refresh" label="Обновить приложения" disabled={busy} onClick={loadApps} />
          </div>
          <p className="ui-hint">
            {detectPlatform() === 'android'
              ? 'Android запросит разрешение. Звук пойдёт только из выбранного приложения, если оно разрешает захват.'
              : 'Если выбран браузер, слышен звук всех его вкладок. Откройте музыку в отдельном браузере.'}
          </p>
          <Button
            disabled={busy || !token}
            onClick={() => start((music) => music.startAppSoundCapture(token, wishes(music)))}
          >
            Передать звук
          </Button>
        </>
      )}
      {busy && <p role="status">Подключаем…</p>}
      {error && (
        <p role="alert" className="tresic-failed">
          {error}
        </p>
      )}
    </div>
  )
}
