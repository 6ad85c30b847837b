import { ANDROID_VERSION_CODE } from '@/core/config'
import { ANDROID_UPDATES } from '@/core/deployment'
import { errorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import type { BridgeResult, Unsubscribe, UpdateState } from '@/core/platform/bridgeTypes'
import { isNativeAndroid, nativePlugin } from '@/core/platform/nativeRuntime'
import { signal } from '@/core/signal'
import { isCallBusy } from '@/settings/status/installCountdown'
import { downloadedText } from '@/settings/status/statusTexts'
import { ALLOW_INSTALL } from '@/settings/status/updateView'
import { type ApkManifest, ManifestError, validateApkManifest } from '@/settings/updates/apkManifest'
import { apkTimer } from '@/settings/updates/apkTimer'

/* The Android app renews itself: it downloads a package, has it checked, and hands it to the system. */

interface InstallerPlugin {
  httpGet(request: { url: string }): Promise<{ body: string }>
  /** Rejects when the file isn't the one of that hash. */
  download(file: { url: string; sha256: string }): Promise<{ path: string; bytes: number }>
  install(file: { path: string }): Promise<unknown>
  addListener(
    event: 'downloadProgress',
    listener: (progress: { percent: number; received: number }) => void,
  ): Promise<unknown>
}

const FIRST_CHECK_MS = 12_000
const HOUR_MS = 3_600_000
const JOIN_SPREAD_MS = 5000

let state: UpdateState = { status: 'idle' }
const listeners = signal<[state: UpdateState]>()
let manifest: ApkManifest | null = null
/** The package that passed its check. */
let ready: { path: string; version: string; sha256: string } | null = null
/** Stays through failures: then the download goes on by itself. */
let wantDownload = false
let download: { version: string; startedAt: number } | null = null
let listening = false
/** The user went to allow the installation: it is tried once more when he is back. */
let retryInstall = false

const timer = apkTimer(() => void checkApkUpdate())

function installer(): InstallerPlugin {
  const plugin = nativePlugin<InstallerPlugin>('ApkInstaller')
  if (!plugin) throw new Error('установщик недоступен')
  return plugin
}

function setState(next: UpdateState): void {
  state = next
  listeners.tell(state)
}

export const getApkUpdateState = (): UpdateState => state

export function onApkUpdateState(listener: (state: UpdateState) => void): Unsubscribe {
  listener(state)
  return listeners.subscribe(listener)
}

interface NetworkInformation extends EventTarget {
  type?: string
  saveData?: boolean
}
const network = () => (navigator as { connection?: NetworkInformation }).connection

/** Only there a download begins by itself. */
function isUnmetered(): boolean {
  const { type, saveData } = network() ?? {}
  return (type === 'wifi' || type === 'ethernet') && !saveData
}

const available = ({ version, notes }: ApkManifest): UpdateState => ({ status: 'available', version, notes })

async function fetchManifest(): Promise<ApkManifest> {
  const { body } = await installer().httpGet({ url: `${ANDROID_UPDATES}latest.json?t=${Date.now()}` })
  return validateApkManifest(JSON.parse(body))
}

export async function checkApkUpdate(): Promise<BridgeResult> {
  if (state.status === 'downloading') return { ok: true }
  setState({ status: 'checking' })
  const busy = () => state.status === 'downloading' // a download that began meanwhile says more
  try {
    const found = await fetchManifest()
    manifest = found
    log.info('app', 'android check', {
      remote: found.versionCode,
      local: ANDROID_VERSION_CODE,
      version: found.version,
    })
    timer.cancel({ reset: !wantDownload })
    // Another package is offered now, perhaps because something was wrong with this one.
    if (ready?.version !== found.version || ready.sha256 !== found.sha256) ready = null
    if (busy()) return { ok: true }
    if (ready) setState({ status: 'ready', version: ready.version })
    else if (found.versionCode > ANDROID_VERSION_CODE) {
      setState(available(found))
      if (wantDownload && !download && isUnmetered()) void downloadApkUpdate()
    } else setState({ status: 'none' })
    return { ok: true }
  } catch (error) {
    const text = errorText(error)
    log.warn('app', 'android check failed', text)
    const minutes = timer.retry()
    const reason = error instanceof ManifestError ? `: ${text}` : ''
    if (!busy())
      setState({
        status: 'error',
        message: `Сервер обновлений недоступен${reason}. Повторим сами через ${minutes} мин`,
      })
    return { ok: false, error: text }
  }
}

async function listenToProgress(plugin: InstallerPlugin): Promise<void> {
  if (listening) return
  listening = true
  await plugin.addListener('downloadProgress', ({ percent, received }) => {
    if (!download) return
    const seconds = (Date.now() - download.startedAt) / 1000
    const speed = seconds > 0 ? Math.round(received / 1024 / seconds) : 0
    setState({ status: 'downloading', version: download.version, percent, speed })
  })
}

export async function downloadApkUpdate(): Promise<BridgeResult> {
  if (download) return { ok: true }
  download = { version: '', startedAt: Date.now() }
  wantDownload = true
  try {
    if (ready) {
      wantDownload = false
      return await installApkUpdate()
    }
    if (!manifest) {
      const checked = await checkApkUpdate()
      if (!checked.ok) return checked
    }
    return await fetchPackage(manifest!)
  } finally {
    download = null
  }
}

async function fetchPackage({ version, apk, sha256 }: ApkManifest): Promise<BridgeResult> {
  download = { version, startedAt: Date.now() }
  setState({ status: 'downloading', version, percent: 0, speed: 0 })
  try {
    const plugin = installer()
    await listenToProgress(plugin)
    const { path, bytes } = await plugin.download({ url: ANDROID_UPDATES + apk, sha256 })
    if (manifest && manifest.sha256 !== sha256) {
      setState(available(manifest)) // a check has found another package meanwhile
      return { ok: false, error: 'вышла другая версия' }
    }
    ready = { path, version, sha256 }
    wantDownload = false
    timer.cancel()
    log.info('app', 'apk downloaded', { bytes, path })
    setState({ status: 'ready', version })
    return { ok: true }
  } catch (error) {
    const text = errorText(error)
    log.error('app', 'android download failed', error)
    const minutes = timer.retry()
    const next = isUnmetered() ? `Повторим сами через ${minutes} мин` : 'Докачаем сами, когда будет Wi-Fi'
    setState({ status: 'error', message: `Не удалось скачать: ${text}. ${next}` })
    return { ok: false, error: text }
  }
}

/** `again`: by itself, after the user came back from the system's settings. */
export async function installApkUpdate({ again = false } = {}): Promise<BridgeResult> {
  if (!ready) return { ok: false, error: 'APK ещё не скачан' }
  if (isCallBusy()) return { ok: false, error: downloadedText(ready.version) }
  const { path, version } = ready
  retryInstall = false
  try {
    await installer().install({ path })
    return { ok: true }
  } catch (error) {
    const text = errorText(error)
    const { code } = error as { code?: unknown }
    if (code === 'update_download_unverified' || text.includes('update_download_unverified')) {
      ready = null
      wantDownload = false
      setState(manifest ? available(manifest) : { status: 'available', version })
    } else if (text.includes('need_install_permission')) {
      retryInstall = !again // else he would be sent there at every return
      setState({ status: 'error', message: ALLOW_INSTALL })
    } else {
      log.error('app', 'android install failed', error)
      setState({ status: 'ready', version })
    }
    return { ok: false, error: text }
  }
}

let started = false

/** Looks for updates from now on. */
export function startApkUpdater(): void {
  if (started || !isNativeAndroid()) return
  started = true
  const check = () => void checkApkUpdate()
  setTimeout(check, FIRST_CHECK_MS)
  setInterval(check, HOUR_MS)
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState !== 'visible') return
    if (retryInstall && ready) void installApkUpdate({ again: true })
    else if (timer.isArmed()) timer.hurry()
    else check()
  })
  window.addEventListener('online', () => timer.hurry())
  network()?.addEventListener('change', () => {
    if (!wantDownload || !isUnmetered()) return
    if (timer.isArmed()) timer.hurry()
    else timer.schedule(Math.random() * JOIN_SPREAD_MS)
  })
  log.info('app', 'android updater started', { versionCode: ANDROID_VERSION_CODE })
}
