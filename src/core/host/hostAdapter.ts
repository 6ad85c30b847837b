import { announce } from '@/core/appBus'
import { hostMedia } from '@/core/host/hostMedia'
import { attempt, failResult, type HostResult, okResult } from '@/core/host/hostResult'
import { createSettings, MODULE_STORAGE_PREFIX, type ModuleSettings } from '@/core/host/moduleSettings'

const isSocketUrl = (url: string) => URL.canParse(url) && /^wss?:$/.test(new URL(url).protocol)

/** All that a screen module may reach of the device. Every operation answers a result and never raises. */
export const createPlatform = () => ({
  clipboard: {
    writeText: (text: string) => attempt(() => navigator.clipboard.writeText(text)),
  },
  externalLinks: {
    open(url: string): Promise<HostResult> {
      if (!url.startsWith('https://')) return Promise.resolve(failResult('not-allowed', url))
      return attempt(() => void window.open(url, '_blank', 'noopener,noreferrer'))
    },
  },
  storage: {
    get: (key: string) => attempt(() => localStorage.getItem(MODULE_STORAGE_PREFIX + key)),
    set: (key: string, text: string) => attempt(() => localStorage.setItem(MODULE_STORAGE_PREFIX + key, text)),
    remove: (key: string) => attempt(() => localStorage.removeItem(MODULE_STORAGE_PREFIX + key)),
  },
  media: hostMedia,
  realtime: {
    allow: (url: string): Promise<HostResult> =>
      Promise.resolve(
        isSocketUrl(url) ? okResult(undefined) : failResult('not-allowed', `${url}: нужен адрес ws:// или wss://`),
      ),
  },
})

type HostPlatform = ReturnType<typeof createPlatform>

interface ModuleContext {
  settings: ModuleSettings
  platform: HostPlatform
  /** Opens the screen that the path's first part names. */
  navigate: (path: string) => void
}

let context: ModuleContext | undefined

/** What a screen module is given: the same for all of them. */
export function useModuleContext(): ModuleContext {
  context ??= {
    settings: createSettings(),
    platform: createPlatform(),
    navigate(path) {
      const screen = path.replace(/^\/+/, '').split('/', 1)[0]!
      announce('tremzor-open-screen', screen === 'domvara' ? 'chats' : screen)
    },
  }
  return context
}
