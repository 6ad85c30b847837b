import type { Bytes } from '@/core/bytes'
import { randomText } from '@/core/ids'
import { canPickSaveFile, downloadBlob, pickSaveFile } from '@/core/platform/webSaveFile'
import type { OpenedSink, SinkRequest } from '@/media/transfer/saveSink'

const MIB = 1024 ** 2
const MEMORY_LIMIT = 512 * MIB
const LINK_MS = 60_000
const SHORTEST_COPY_MS = 65_000
const DAY_MS = 24 * 3_600_000

/** Writes where the user says; none where the page can't ask. */
export async function pickedFileSink({ fileName }: SinkRequest): Promise<OpenedSink | undefined> {
  if (!canPickSaveFile()) return undefined
  try {
    const file = await pickSaveFile(fileName)
    if (!file) return { ok: false, canceled: true }
    const writer = await file.createWritable()
    const pathLabel = file.name || fileName
    return {
      ok: true,
      sink: {
        pathLabel,
        write: (bytes) => writer.write(bytes),
        async finish(bytes) {
          await writer.close()
          return { pathLabel, bytes }
        },
        abort: () => writer.abort().catch(() => {}),
      },
    }
  } catch {
    return undefined
  }
}

const partName = () => `tremzor-p2p-${Date.now()}-${randomText(6)}.part`
const PART_NAME = /^tremzor-p2p-(\d+)-\w+\.part$/

/** Writes into the page's private storage, from where the whole file goes to the user's downloads. */
export async function privateFileSink({ fileName }: SinkRequest): Promise<OpenedSink | undefined> {
  try {
    const folder = await navigator.storage.getDirectory()
    const name = partName()
    const file = await folder.getFileHandle(name, { create: true })
    const remove = () => folder.removeEntry(name).catch(() => {})
    const writer = await file.createWritable().catch(async (error: unknown) => {
      await remove()
      throw error
    })
    return {
      ok: true,
      sink: {
        pathLabel: fileName,
        write: (bytes) => writer.write(bytes),
        async finish(bytes) {
          await writer.close()
          downloadBlob(fileName, await file.getFile(), LINK_MS)
          // The browser copies it: a second for each 10 MiB is a slow disk.
          setTimeout(() => void remove(), Math.max(SHORTEST_COPY_MS, (bytes / (10 * MIB)) * 1000))
          return { pathLabel: fileName, bytes }
        },
        async abort() {
          await writer.abort().catch(() => {})
          await remove()
        },
      },
    }
  } catch {
    return undefined
  }
}

/** Clears the private storage of files whose page was closed too early. */
export async function removeOldPrivateFiles(): Promise<void> {
  try {
    const folder = await navigator.storage.getDirectory()
    for await (const name of folder.keys()) {
      const madeAt = Number(PART_NAME.exec(name)?.[1])
      if (madeAt < Date.now() - DAY_MS) await folder.removeEntry(name).catch(() => {})
    }
  } catch {
    // No private storage, so nothing in it.
  }
}

/** The last resort: nothing is written before the whole file is here. */
export function memorySink({ fileName, mime, size }: SinkRequest): OpenedSink {
  if (size > MEMORY_LIMIT) {
    const error =
      'Этот браузер не поддерживает потоковую запись больших файлов (> 512 МБ). Откройте Tremzor в приложении Windows или Android.'
    return { ok: false, error }
  }
  let chunks: Bytes[] = []
  const release = () => {
    chunks = []
  }
  return {
    ok: true,
    sink: {
      pathLabel: fileName,
      async write(bytes) {
        chunks.push(bytes)
      },
      async finish(bytes) {
        const file = new Blob(chunks, { type: mime || 'application/octet-stream' })
        release()
        downloadBlob(fileName, file, LINK_MS)
        return { pathLabel: fileName, bytes }
      },
      async abort() {
        release()
      },
    },
  }
}
