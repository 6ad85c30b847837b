import { fromBase64 } from '@/core/bytes'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { detectPlatform } from '@/core/platform/detect'
import { nativePlugin } from '@/core/platform/nativeRuntime'
import { captureErrorFor } from '@/music/capture/captureErrors'

interface Started {
  ok?: unknown
  reason?: unknown
}

/** The sound of one program, in pieces: 48,000 frames a second, each of two 16-bit samples. */
export interface PcmSource {
  open(onPcm: (pcm: unknown) => void, onEnd: () => void, signal: AbortSignal): Promise<Started | null | undefined>
  stop(): void
}

interface AppPlaybackCapturePlugin {
  list(): Promise<{ supported?: unknown; apps?: { token: string; name: string }[] } | null>
  start(capture: { id: string; token: string }): Promise<Started | null>
  read(capture: { id: string }): Promise<{ pcm?: unknown; ended?: unknown } | null>
  stop(capture: { id: string }): Promise<unknown>
  addListener(event: 'ended', listener: (end: { id?: unknown } | null) => void): unknown
}

const androidPlugin = () => nativePlugin<AppPlaybackCapturePlugin>('AppPlaybackCapture')

export function canCaptureAppSound(): boolean {
  const platform = detectPlatform()
  if (platform === 'desktop') return platformBridge()?.appSoundStart !== undefined
  return platform === 'android' && androidPlugin() !== undefined
}

export interface SoundApps {
  supported: boolean
  apps: { token: string; name: string }[]
}

/** The programs whose sound can be sent. */
export async function listSoundApps(): Promise<SoundApps> {
  const none = { supported: false, apps: [] }
  if (!canCaptureAppSound()) return none
  if (detectPlatform() === 'android') {
    const list = await androidPlugin()?.list()
    return list ? { supported: list.supported === true, apps: list.apps ?? [] } : none
  }
  const list = await platformBridge()?.listDisplayAudioApps?.()
  return list
    ? { supported: list.supported, apps: list.apps.map(({ token, label }) => ({ token, name: label })) }
    : none
}

export function desktopAppSoundSource(id: string, token: string): PcmSource {
  const bridge = platformBridge()
  if (!bridge?.appSoundStart || !bridge.appSoundStop || !bridge.onAppSoundPcm || !bridge.onAppSoundEnd)
    throw captureErrorFor('unsupported')
  const undo: (() => void)[] = []
  return {
    open(onPcm, onEnd) {
      undo.push(
        bridge.onAppSoundPcm!((chunk) => {
          if (chunk?.id === id) onPcm(chunk.pcm)
        }),
        bridge.onAppSoundEnd!((end) => {
          if (end?.id === id) onEnd()
        }),
      )
      return bridge.appSoundStart!({ id, token })
    },
    stop() {
      for (const step of undo.splice(0)) step()
      void Promise.resolve(bridge.appSoundStop!(id)).catch(() => {})
    },
  }
}

export function androidAppSoundSource(id: string, token: string): PcmSource {
  const plugin = androidPlugin()
  if (!plugin) throw captureErrorFor('unsupported')
  let handle: { remove?: () => unknown } | undefined
  const unlisten = () => void handle?.remove?.()

  async function readPieces(onPcm: (pcm: unknown) => void, onEnd: () => void, signal: AbortSignal): Promise<void> {
    try {
      while (!signal.aborted) {
        const piece = await plugin!.read({ id })
        if (signal.aborted) return
        if (piece?.ended === true) return onEnd()
        if (typeof piece?.pcm === 'string') onPcm(fromBase64(piece.pcm))
      }
    } catch {
      if (!signal.aborted) onEnd()
    }
  }

  return {
    async open(onPcm, onEnd, signal) {
      handle = (await plugin.addListener('ended', (end) => {
        if (end?.id === id) onEnd()
      })) as typeof handle
      if (signal.aborted) {
        unlisten()
        return { ok: false, reason: 'cancelled' }
      }
      const answer = await plugin.start({ id, token })
      if (answer?.ok === true && !signal.aborted) void readPieces(onPcm, onEnd, signal)
      return answer
    },
    stop() {
      unlisten()
      void plugin.stop({ id }).catch(() => {})
    },
  }
}
