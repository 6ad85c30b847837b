import { type Bytes, toBase64 } from '@/core/bytes'
import { errorText } from '@/core/errorText'
import {
  type BridgeResult,
  type FinishedFileStream,
  type OpenedFileStream,
  type PlatformBridge,
  platformBridge,
} from '@/core/platform/bridgeTypes'
import { nativePlugin } from '@/core/platform/nativeRuntime'
import type { OpenedSink, SinkRequest } from '@/media/transfer/saveSink'

/** How a shell writes a file; `texts` stand in where it names no reason. */
interface FileStreams {
  open: () => Promise<OpenedFileStream & { canceled?: boolean }>
  write: (streamId: string, bytes: Bytes) => Promise<BridgeResult>
  finish: (streamId: string, expectedBytes: number) => Promise<FinishedFileStream>
  abort: (streamId: string) => Promise<unknown>
  /** Where the file goes when the shell doesn't say. */
  usualPath: string
  texts: { open?: string; write: string; finish: string }
}

async function openStream({ texts, usualPath, ...shell }: FileStreams): Promise<OpenedSink> {
  const { ok, streamId, path, canceled, error } = await shell.open()
  if (!ok || !streamId) return { ok: false, canceled, error: error || texts.open }
  const pathLabel = path || usualPath
  return {
    ok: true,
    sink: {
      pathLabel,
      async write(bytes) {
        const result = await shell.write(streamId, bytes)
        if (!result.ok) throw new Error(result.error || texts.write)
      },
      async finish(expectedBytes) {
        const result = await shell.finish(streamId, expectedBytes)
        if (!result.ok) throw new Error(result.error || texts.finish)
        return { pathLabel: result.path || pathLabel, bytes: result.bytes ?? expectedBytes }
      },
      async abort() {
        try {
          await shell.abort(streamId)
        } catch {
          // The shell has closed it already.
        }
      },
    },
  }
}

type FileBridge = Required<Pick<PlatformBridge, 'p2pFileOpen' | 'p2pFileWrite' | 'p2pFileFinish' | 'p2pFileAbort'>>

const writesFiles = (bridge: PlatformBridge | undefined): bridge is FileBridge =>
  ['p2pFileOpen', 'p2pFileWrite', 'p2pFileFinish', 'p2pFileAbort'].every((member) => bridge && member in bridge)

/** Writes through the desktop shell; none where there is no such shell. */
export async function desktopSink({ fileName, size }: SinkRequest): Promise<OpenedSink | undefined> {
  const bridge = platformBridge()
  if (!writesFiles(bridge)) return undefined
  try {
    return await openStream({
      open: () => bridge.p2pFileOpen({ fileName, size }),
      write: (streamId, bytes) => bridge.p2pFileWrite(streamId, bytes),
      finish: (streamId, expectedBytes) => bridge.p2pFileFinish(streamId, expectedBytes),
      abort: (streamId) => bridge.p2pFileAbort(streamId),
      usualPath: fileName,
      texts: { write: 'Ошибка записи на диск', finish: 'Ошибка сохранения файла' },
    })
  } catch (error) {
    return { ok: false, error: errorText(error) }
  }
}

/** The Android app's writer into the device's Downloads. */
interface P2pFileStream {
  open(file: { fileName: string; mime: string }): Promise<OpenedFileStream>
  write(chunk: { streamId: string; chunkBase64: string }): Promise<BridgeResult>
  finish(stream: { streamId: string; expectedBytes: number }): Promise<FinishedFileStream>
  abort(stream: { streamId: string }): Promise<unknown>
}

export async function androidSink({ fileName, mime }: SinkRequest): Promise<OpenedSink> {
  const failure = 'Ошибка хранилища Android'
  const plugin = nativePlugin<P2pFileStream>('P2pFileStream')
  if (!plugin) return { ok: false, error: failure }
  try {
    return await openStream({
      open: () => plugin.open({ fileName, mime }),
      write: (streamId, bytes) => plugin.write({ streamId, chunkBase64: toBase64(bytes) }),
      finish: (streamId, expectedBytes) => plugin.finish({ streamId, expectedBytes }),
      abort: (streamId) => plugin.abort({ streamId }),
      usualPath: `Загрузки/TremzorChat/${fileName}`,
      texts: {
        open: 'Не удалось открыть файл в Загрузках',
        write: 'Ошибка записи на телефон',
        finish: 'Ошибка завершения записи',
      },
    })
  } catch (error) {
    return { ok: false, error: errorText(error) || failure }
  }
}
