import { useEffect, useState } from 'react'
import { APP_VERSION } from '@/core/config'
import { nativePlugin } from '@/core/platform/nativeRuntime'

interface AppPlugin {
  getInfo(): Promise<{ version: string }>
}

/** "Версия …" of the installed program; nothing until the Android app has told its own. */
export function useVersionLabel(): string | undefined {
  const [version, setVersion] = useState(() => (nativePlugin('App') ? undefined : APP_VERSION))
  useEffect(() => {
    nativePlugin<AppPlugin>('App')
      ?.getInfo()
      .then((info) => setVersion(info.version))
      .catch(() => {})
  }, [])
  return version && `Версия ${version}`
}
