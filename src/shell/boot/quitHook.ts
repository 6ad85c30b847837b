import { flushChatPrefs } from '@/core/chatprefs/chatPrefs'
import { log } from '@/core/log/logger'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { flushSettingsMirror } from '@/core/settings/settingsStore'
import { flushOmemoNow } from '@/crypto/keys/snapshotFlush'
import { flushLocalHistoryNow } from '@/xmpp/history/localHistory'

/** Lets the desktop shell wait for what isn't written yet before it ends the program. */
export function registerQuitHook(): void {
  platformBridge()?.onAppFlush?.(async () => {
    flushChatPrefs()
    await Promise.allSettled([flushLocalHistoryNow(), flushOmemoNow(), flushSettingsMirror()])
    log.info('app', 'дозапись перед выходом завершена')
  })
}
