import type { Bytes } from '@/core/bytes'

export interface SinkRequest {
  fileName: string
  mime: string
  size: number
}

/** A file that is written piece by piece as it arrives. All but `abort` fail with a text for the user. */
export interface SaveSink {
  /** Where the file goes, for the user. */
  pathLabel: string
  write(bytes: Bytes): Promise<void>
  /** Completes the file; the answer tells where it is and what it holds. */
  finish(expectedBytes: number): Promise<{ pathLabel: string; bytes: number }>
  /** Discards what was written, as far as the place allows. Never fails. */
  abort(): Promise<void>
}

export type OpenedSink =
  | { ok: true; sink: SaveSink }
  /** `canceled`: the user closed the dialog that asked where to save. */
  | { ok: false; canceled?: boolean; error?: string }

/** Completes only a whole file, whatever its place would take; else nothing of it stays. */
export function wholeFileSink(sink: SaveSink): SaveSink {
  let written = 0
  return {
    ...sink,
    async write(bytes) {
      await sink.write(bytes)
      written += bytes.length
    },
    async finish(expectedBytes) {
      try {
        if (written !== expectedBytes) throw new Error(`Получено ${written} из ${expectedBytes} байт – файл неполный`)
        return await sink.finish(expectedBytes)
      } catch (error) {
        await sink.abort()
        throw error
      }
    },
  }
}
