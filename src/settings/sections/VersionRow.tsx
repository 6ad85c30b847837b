import { useEffect, useState } from 'react'
import { APP_VERSION } from '@/core/config'
import type { UpdateState } from '@/core/platform/bridgeTypes'
import { detectPlatform } from '@/core/platform/detect'
import { nativePlugin } from '@/core/platform/nativeRuntime'
import { Button } from '@/look/controls/Button'
import { Progress } from '@/look/controls/Progress'
import { SettingRow } from '@/look/controls/SettingRow'
import { installUpdateNow } from '@/settings/status/installCountdown'
import { useStatusStore } from '@/settings/status/statusStore'
import { toUpdateView } from '@/settings/status/updateView'
import { askForUpdate, downloadUpdate } from '@/settings/updates/updateActions'
import { applyWebUpdate, checkWebUpdate } from '@/settings/updates/webUpdate'

interface AppPlugin {
  getInfo(): Promise<{ version: string; build: string }>
}

function useVersionText(): string {
  const [text, setText] = useState('')
  useEffect(() => {
    const read = async () => {
      const platform = detectPlatform()
      if (platform === 'desktop') return `Windows ${APP_VERSION}`
      const info = platform === 'android' ? await nativePlugin<AppPlugin>('App')?.getInfo() : undefined
      return info ? `${info.version} (сборка ${info.build})` : `Веб ${APP_VERSION}`
    }
    read().then(setText, () => setText(`Веб ${APP_VERSION}`))
  }, [])
  return text
}

async function check(): Promise<string> {
  if (__WEB_SHELL__) {
    const { ok, available, error } = await checkWebUpdate()
    useStatusStore.getState().setWebUpdate(available)
    if (!ok) return error ?? 'Не вышло проверить'
    return available ? 'Есть новая оболочка.' : 'Установлена последняя версия'
  }
  const { ok, error, state } = await askForUpdate()
  if (state?.status === 'available') return `Есть версия ${state.version}`
  if (state?.status === 'none') return 'Установлена последняя версия'
  if (state?.status === 'error' && state.message) return state.message
  return ok ? 'Проверено' : (error ?? 'Не вышло')
}

/** Which version runs, and the way to the next one. */
export function VersionRow() {
  const version = useVersionText()
  const update = useStatusStore((status) => status.update)
  const readyVer = useStatusStore((status) => status.readyVer)
  const webUpdate = useStatusStore((status) => status.webUpdate)
  const [hint, setHint] = useState('')
  const [checking, setChecking] = useState(false)
  const [asked, setAsked] = useState(false)
  /** The state that was there at the press; the next one takes the place of what was said. */
  const [installed, setInstalled] = useState<UpdateState>()
  const view = toUpdateView(update, readyVer, webUpdate)
  const phase = view?.web ? 'ready' : view?.phase

  const look = async () => {
    setAsked(false)
    setHint('Проверяем…')
    setChecking(true)
    setHint(await check())
    setChecking(false)
  }
  const download = async () => {
    setHint('')
    setAsked(true)
    const { ok, error } = await downloadUpdate()
    if (!ok) setHint(error ?? 'Не вышло')
    setAsked(false)
  }
  const install = async () => {
    setHint('')
    if (view?.web) return applyWebUpdate()
    setInstalled(update)
    if (!(await installUpdateNow())) setInstalled(undefined)
  }
  const press = () => {
    if (phase === 'available') return void download()
    if (phase === 'ready') return void install()
    return void look()
  }
  const labels = { available: 'Скачать', downloading: `Качаю ${Math.floor(view?.percent ?? 0)}%`, ready: 'Установить' }
  // The failure of a download takes the place of what was said while it ran.
  const downloading = phase === 'downloading' || (asked && phase === 'available')
  const failure = update.status === 'error' ? update.message : ''
  const running = downloading ? 'Качаю обновление…' : installed === update ? 'Ставлю обновление…' : ''
  // What an earlier download ended with says nothing about one that is there.
  const said = phase === 'ready' && !view?.web ? '' : hint
  const shown = checking ? hint : running || failure || said
  return (
    <>
      <SettingRow title="Установлено" hint={version || '-'}>
        <Button small disabled={phase === 'downloading'} busy={checking} onClick={press}>
          {phase ? labels[phase] : 'Проверить обновления'}
        </Button>
      </SettingRow>
      {!view?.web && (phase === 'downloading' || phase === 'ready') && (
        <Progress hideLabel label="Загрузка обновления" value={(view?.percent ?? 0) / 100} />
      )}
      <p className="settings-note" role="status">
        {shown}
      </p>
    </>
  )
}
