import { flushChatPrefs } from '@/core/chatprefs/chatPrefs'
import { log } from '@/core/log/logger'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { flushSettingsMirror } from '@/core/settings/settingsStore'
import { featuresIfAny } from '@/shell/boot/featuresReady'

/** Lets the desktop shell wait for what isn't written yet before it ends the program. */
export function registerQuitHook(): void {
  platformBridge()?.onAppFlush?.(async () => {
    flushChatPrefs()
    await Promise.allSettled([flushSettingsMirror(), featuresIfAny()?.then(({ flushAccount }) => flushAccount())])
    log.info('app', 'дозапись перед выходом завершена')
  })
}
