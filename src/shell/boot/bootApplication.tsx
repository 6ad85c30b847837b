import { createRoot } from 'react-dom/client'
import { installWindowsInputFocus } from '@/chat/text/windowInputFocus'
import { log } from '@/core/log/logger'
import { initScreenInsets } from '@/core/mobile/insets'
import { initKeyboardHandling } from '@/core/mobile/keyboard'
import { playBootSound } from '@/core/notify/bootSound'
import { installAlertToast } from '@/core/notify/toast'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { applyShellDataset, detectPlatform } from '@/core/platform/detect'
import { ensurePlatformBridge } from '@/core/platform/installBridge'
import { isNativeAndroid } from '@/core/platform/nativeRuntime'
import { wireBackNavigation } from '@/core/window/backNavigation'
import { startShareIntake } from '@/media/share/shareIntake'
import { keepDroppedFilesOut } from '@/core/window/droppedFiles'
import { takeDoublePressesAsOne } from '@/core/window/meantPresses'
import { takeSlowPresses } from '@/core/window/slowPresses'
import { holdInstallOffer } from '@/settings/install/installOffer'
import { followLook } from '@/shell/boot/followLook'
import { registerQuitHook } from '@/shell/boot/quitHook'
import { RootFrame } from '@/shell/boot/RootFrame'
import { darkenStatusBar } from '@/shell/boot/statusBar'

/** The log's own hooks count failures; these lines hold them whole. */
function logFailures(): void {
  log.installCrashHooks()
  window.addEventListener('error', ({ error, message }: ErrorEvent) =>
    log.error('app', 'window.error', (error as unknown) ?? message),
  )
  window.addEventListener('unhandledrejection', ({ reason }: PromiseRejectionEvent) =>
    log.error('app', 'unhandledrejection', reason as unknown),
  )
}

/** Starts the program, once for each load of the page. */
export function bootApplication(): void {
  takeSlowPresses() // before anybody else listens
  takeDoublePressesAsOne()
  registerQuitHook() // only the desktop shell has one, not the bridge that is installed next
  ensurePlatformBridge()
  installWindowsInputFocus()
  keepDroppedFilesOut()

  applyShellDataset()
  startShareIntake()
  window.addEventListener('resize', applyShellDataset)
  if (isNativeAndroid()) {
    darkenStatusBar()
    initScreenInsets()
  }
  if (__WEB_SHELL__) holdInstallOffer()
  initKeyboardHandling()
  wireBackNavigation()

  log.sessionStart()
  logFailures()
  installAlertToast()
  const bridge = platformBridge()
  log.info('app', 'renderer boot', {
    hasBridge: Boolean(bridge),
    platform: bridge?.platform,
    detected: detectPlatform(),
    href: location.href,
  })
  log.marker('BOOT')
  playBootSound()

  followLook()
  createRoot(document.getElementById('root')!).render(<RootFrame />)
}
