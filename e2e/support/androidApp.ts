import type { Page } from '@playwright/test'

/** What the phone's user and system do to the page. */
interface Phone {
  /** Every call of a plugin, in its order: "CallAudio.setCamera". */
  calls: string[]
  /** The sound now goes there. */
  leadsSoundTo(route: string): void
  /** The system ends the capture of the screen. */
  endsCapture(): void
  /** Another app lies over this one. */
  covered: boolean
  /** A call shows over the lock screen. */
  locked: boolean
  /** Its notifications of messages, and how often they rang. */
  notices: Map<number, { body: string }>
  rings: number
  /** The packages that it was given to install. */
  installed: string[]
}

declare global {
  interface Window {
    phone: Phone
  }
}

/**
 * The page finds itself in the Android app, with a phone that has a headset nearby and shows a moving screen. Call it
 * before signing in.
 */
export async function inAndroidApp(page: Page): Promise<void> {
  await page.addInitScript(() => {
    type Listener = (event: object) => void
    const listeners: Record<string, Listener | undefined> = {}
    const calls: string[] = []
    const recorded = (name: string, plugin: Record<string, (asked: never) => unknown>) =>
      new Proxy(plugin, {
        get: (target, member: string) => async (asked: never, listener: Listener) => {
          if (member !== 'read') calls.push(`${name}.${member}`)
          if (member !== 'addListener') return target[member]?.(asked)
          listeners[asked] = listener
          return { remove: () => (listeners[asked] = undefined) }
        },
      })

    const sound = { current: 'earpiece', available: ['earpiece', 'speaker', 'bt'], active: true }
    const granted = () => ({ microphone: true, camera: true })
    const state = () => ({ ...sound })
    const callAudio = { requestCallPermissions: granted, getRoute: state, start: state, setMix: state, setRoute: state }

    let capture = ''
    const pieces: object[] = []
    let encoder: VideoEncoder | undefined
    const screen = document.createElement('canvas')
    Object.assign(screen, { width: 320, height: 640 })
    let drawn = 0
    const drawFrame = () => {
      const pen = screen.getContext('2d')!
      pen.fillStyle = `hsl(${drawn * 12} 80% 50%)`
      pen.fillRect(0, 0, 320, 640)
      const frame = new VideoFrame(screen, { timestamp: drawn * 33_000 })
      encoder?.encode(frame, { keyFrame: drawn % 30 === 0 })
      frame.close()
      drawn++
    }
    const screenCapture = {
      info: () => ({ supported: true }),
      start({ id }: { id: string }) {
        capture = id
        encoder = new VideoEncoder({
          output(chunk) {
            const bytes = new Uint8Array(chunk.byteLength)
            chunk.copyTo(bytes)
            const video = btoa(String.fromCharCode(...bytes))
            pieces.push({ video, timestamp: chunk.timestamp, key: chunk.type === 'key' })
          },
          error: () => pieces.push({ ended: true }),
        })
        encoder.configure({ codec: 'avc1.42001f', width: 320, height: 640, avc: { format: 'annexb' } })
        return { ok: true }
      },
      async read() {
        while (pieces.length === 0) {
          drawFrame()
          await new Promise((resolve) => setTimeout(resolve, 33))
        }
        return pieces.shift()
      },
      stop: () => encoder?.state !== 'closed' && encoder?.close(),
    }
    const keys = new Map<string, object>()
    const omemoStore = {
      load: ({ account }: { account: string }) => ({ ok: true, snapshot: keys.get(account) ?? null }),
      save({ account, snapshot }: { account: string; snapshot: object }) {
        keys.set(account, snapshot)
        return { ok: true }
      },
    }
    const files = new Map<string, string>()
    const filesystem = {
      readdir: ({ path }: { path: string }) => ({
        files: [...files.keys()].flatMap((file) =>
          file.startsWith(`${path}/`) ? [{ name: file.slice(path.length + 1) }] : [],
        ),
      }),
      readFile: ({ path }: { path: string }) => ({ data: files.get(path) }),
      writeFile({ path, data }: { path: string; data: string }) {
        files.set(path, data)
        return { uri: path }
      },
      rename({ from, to }: { from: string; to: string }) {
        files.set(to, files.get(from)!)
        files.delete(from)
      },
      deleteFile: ({ path }: { path: string }) => files.delete(path),
    }

    const keepAlive = {
      isRunning: () => ({ running: true }),
      batteryOptimizationState: () => ({ ignoring: true }),
      callDiagnostics: () => ({ notificationsEnabled: true }),
      pushToken: () => ({ token: 'token' }),
      appCovered: () => ({ covered: window.phone.covered }),
      lockscreenState: () => ({ overLockscreen: window.phone.locked }),
      exitLockscreen: () => (window.phone.locked = false),
      showMessageNotification(notice: { id: number; body: string; ring: boolean }) {
        window.phone.notices.set(notice.id, notice)
        if (notice.ring) window.phone.rings++
      },
      hideMessageNotification: ({ id }: { id: number }) => window.phone.notices.delete(id),
    }
    const display = () => ({ display: 'granted' })
    const pushNotifications = {
      requestPermissions: () => ({ receive: 'granted' }),
      register: () => listeners['registration']?.({ value: 'token' }),
    }

    // Rejects a package that isn't the one of that hash, as the app's own does.
    const apkInstaller = {
      httpGet: async ({ url }: { url: string }) => ({ body: await (await fetch(url)).text() }),
      async download({ url, sha256 }: { url: string; sha256: string }) {
        const bytes = await (await fetch(url)).arrayBuffer()
        const hash = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes))
        const digits = Array.from(hash, (byte) => byte.toString(16).padStart(2, '0')).join('')
        if (digits !== sha256) throw new Error('update_download_unverified')
        return { path: url.split('/').at(-1), bytes: bytes.byteLength }
      },
      install: ({ path }: { path: string }) => void window.phone.installed.push(path),
    }

    const plugins = {
      ApkInstaller: recorded('ApkInstaller', apkInstaller),
      KeepAlive: recorded('KeepAlive', keepAlive),
      LocalNotifications: recorded('LocalNotifications', { checkPermissions: display, requestPermissions: display }),
      PushNotifications: recorded('PushNotifications', pushNotifications),
      Filesystem: recorded('Filesystem', filesystem),
      OmemoStore: recorded('OmemoStore', omemoStore),
      CallAudio: recorded('CallAudio', callAudio),
      ScreenCapture: recorded('ScreenCapture', screenCapture),
    }
    window.tremzorNative = { platform: 'android', plugins }
    const network = Object.assign(new EventTarget(), { type: 'wifi' })
    Object.defineProperty(navigator, 'connection', { value: network })
    window.phone = {
      calls,
      leadsSoundTo(route) {
        sound.current = route
        listeners['route']?.(state())
      },
      endsCapture: () => listeners['ended']?.({ id: capture, reason: 'cancelled' }),
      covered: false,
      locked: false,
      notices: new Map(),
      rings: 0,
      installed: [],
    }
  })
  await page.reload()
}
