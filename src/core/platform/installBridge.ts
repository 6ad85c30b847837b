import { APP_VERSION } from '@/core/config'
import { showSystemNotice } from '@/core/notify/systemNotice'
import { loadPart } from '@/core/partMissing'
import { type PlatformBridge, platformBridge } from '@/core/platform/bridgeTypes'
import { detectPlatform } from '@/core/platform/detect'
import { isNativeApp } from '@/core/platform/nativeRuntime'
import { checkApkUpdate, downloadApkUpdate, getApkUpdateState, installApkUpdate, onApkUpdateState } from '@/core/ports'

/** What a page can do by itself in place of a shell. It has no log file: the console shows every line anyway. */
function pageBridge(): PlatformBridge {
  return {
    platform: detectPlatform(),
    version: APP_VERSION,
    async notifyShow({ title, body }) {
      try {
        if (Notification.permission === 'granted') await showSystemNotice(title, { body }, () => window.focus())
      } catch {
        // A page without notifications: the message is in its chat all the same.
      }
      return { ok: true }
    },
    windowFlash: () => Promise.resolve({ ok: true }),
    windowFocus: () => Promise.resolve({ ok: true }),
    windowIsFocused: () => document.hasFocus(),
    setCloseToTray: () => Promise.resolve({ ok: true, closeToTray: false }),
  }
}

const netFetch: PlatformBridge['netFetch'] = async (request) => {
  const { platformNetFetch } = await loadPart(import('@/core/net/platformFetch'))
  return platformNetFetch(request)
}

const pageFiles: PlatformBridge = {
  saveFile: async (file) => (await loadPart(import('@/core/platform/webSaveFile'))).webSaveFile(file),
  saveBlob: async (file, name) => (await loadPart(import('@/core/platform/webSaveFile'))).webSaveBlob(file, name),
}

const androidFiles = () => loadPart(import('@/core/platform/androidFiles'))
const androidKeyStore = () => loadPart(import('@/core/platform/androidKeyStore'))

/** Files and keys kept by the Android app. */
const androidStorage: PlatformBridge = {
  omemoLoad: async (account) => (await androidKeyStore()).omemoLoad(account),
  omemoSave: async (account, snapshot) => (await androidKeyStore()).omemoSave(account, snapshot),
  historyGetAll: async (account) => (await androidFiles()).historyGetAll(account),
  historyPut: async (account, chatKey, messages) => (await androidFiles()).historyPut(account, chatKey, messages),
  historyDelete: async (account, chatKey) => (await androidFiles()).historyDelete(account, chatKey),
  saveFile: async (file) => (await androidFiles()).saveFile(file),
}

const androidUpdates: PlatformBridge = {
  updateGetState: getApkUpdateState,
  updateCheck: checkApkUpdate,
  updateDownload: downloadApkUpdate,
  updateInstall: installApkUpdate,
  onUpdateState: onApkUpdateState,
}

/**
 * Gives every shell but the Windows one its bridge, once, at the start. A page without any shell gets no key store
 * and no chat files: the browser's own stores take their place.
 */
export function ensurePlatformBridge(): void {
  const given = platformBridge()
  if (given?.platform === 'win32') return
  // The desktop shells of other systems bring services of their own.
  const brought: PlatformBridge = ['linux', 'darwin'].includes(given?.platform ?? '') ? { ...given } : {}
  const android = detectPlatform() === 'android'
  const ownFiles = android && (given || isNativeApp()) ? androidStorage : pageFiles
  const files = brought.saveFile ? {} : ownFiles
  const bridge = (window.tremzorchat ??= pageBridge())
  Object.assign(bridge, { netFetch }, files, android && androidUpdates, brought)
  if (android) bridge.platform = 'android'
}
