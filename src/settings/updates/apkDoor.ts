/*
 * Connects the updater ports to a module that is imported at the first use of one of them. Outside
 * the native Android app nothing is connected and the import never happens. Later calls get the
 * same module instance, so the ports share its state.
 */
import { log } from '@/core/log/logger'
import { isNativeAndroid } from '@/core/platform/nativeRuntime'
import {
  checkApkUpdate,
  downloadApkUpdate,
  getApkUpdateState,
  installApkUpdate,
  onApkUpdateState,
  startApkUpdater,
} from '@/core/ports'

const updater = () => import('@/settings/updates/apkUpdater')

/** The Android app's updater, which only that app loads. */
export function wireApkUpdater(): void {
  if (!isNativeAndroid()) return
  getApkUpdateState.connect(async () => (await updater()).getApkUpdateState())
  checkApkUpdate.connect(async () => (await updater()).checkApkUpdate())
  downloadApkUpdate.connect(async () => (await updater()).downloadApkUpdate())
  installApkUpdate.connect(async () => (await updater()).installApkUpdate())
  onApkUpdateState.connect((listener) => {
    let stop: (() => void) | undefined
    // The listener may be removed while the import is still running; then there is no `stop` yet,
    // and this flag prevents a late subscription.
    let wanted = true
    updater().then(
      (engine) => wanted && (stop = engine.onApkUpdateState(listener)),
      (error: unknown) => log.warn('app', 'the updater did not load', error),
    )
    return () => {
      wanted = false
      stop?.()
    }
  })
  startApkUpdater.connect(() => {
    updater().then(
      (engine) => engine.startApkUpdater(),
      (error: unknown) => log.warn('app', 'the updater did not load', error),
    )
  })
}
