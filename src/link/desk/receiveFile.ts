import { type Bytes, fromBase64, toBase64 } from '@/core/bytes'
import { showToast } from '@/core/notify/toast'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { detectPlatform } from '@/core/platform/detect'
import { downloadBlob } from '@/core/platform/webSaveFile'
import { type DeskLink, isChannelOpen } from '@/link/desk/deskLink'
import type { DeskMessage } from '@/link/desk/deskMessage'
import { patchDeskState } from '@/link/desk/deskState'
import { PIECE_BYTES } from '@/link/desk/sendFile'

type FileMessage = Extract<DeskMessage, { t: 'file' | 'chunk' | 'file-end' }>

interface IncomingFile {
  name: string
  size: number
  /** By number. */
  pieces: Map<number, Bytes>
  bytes: number
}

/** All files that are still coming, together. */
const MOST_BYTES = 1024 ** 3
const MOST_NAMES = 3
const INCOMPLETE = 'Файл пришёл не целиком.'

const incoming = new WeakMap<DeskLink, Map<string, IncomingFile>>()

/** The channel ended, and what was still coming with it. */
export function dropIncomingFiles(link: DeskLink): void {
  const names = [...(incoming.get(link)?.values() ?? [])].map(({ name }) => `«${name}»`)
  incoming.delete(link)
  if (names.length > 0) showToast(`Связь прервалась, не пришло: ${names.slice(0, MOST_NAMES).join(', ')}`)
}

export async function takeFileMessage(message: FileMessage, link: DeskLink): Promise<void> {
  const files = incoming.get(link) ?? new Map<string, IncomingFile>()
  incoming.set(link, files)
  const { id } = message
  if (message.t === 'file') {
    files.set(id, { name: message.name, size: message.size, pieces: new Map(), bytes: 0 })
    return patchDeskState({ fileNote: `Файл: ${message.name}` })
  }
  const file = files.get(id)
  if (!file) return
  if (message.t === 'chunk') {
    takePiece(file, message.i, message.b64)
    const all = [...files.values()].reduce((sum, { bytes }) => sum + bytes, 0)
    if (all <= MOST_BYTES) return
  }
  files.delete(id)
  const expected = Math.ceil(file.size / PIECE_BYTES)
  const isWhole = message.t === 'file-end' && message.n === expected && file.pieces.size === expected
  if (isWhole) await save(file, link)
  else patchDeskState({ fileNote: INCOMPLETE })
}

function takePiece(file: IncomingFile, number: number, b64: string): void {
  if (file.pieces.has(number)) return
  let piece: Bytes
  try {
    piece = fromBase64(b64)
  } catch {
    piece = new Uint8Array(0) // the file's length will tell
  }
  file.pieces.set(number, piece)
  file.bytes += piece.length
}

/** Null when a piece is missing or broken. */
function join({ pieces, size, bytes }: IncomingFile): Blob | null {
  const inOrder = Array.from({ length: pieces.size }, (_, number) => pieces.get(number))
  return bytes === size && inOrder.every((piece) => piece !== undefined) ? new Blob(inOrder) : null
}

async function save(file: IncomingFile, link: DeskLink): Promise<void> {
  if (!isChannelOpen(link)) return
  const whole = join(file)
  if (!whole) return patchDeskState({ fileNote: 'Файл пришёл битым.' })
  const fileName = file.name.replaceAll(/[\\/]/g, '_')
  const shell = detectPlatform() === 'web' ? undefined : platformBridge()
  if (!shell?.saveFile) {
    downloadBlob(fileName, whole) // the page's own saving asks for a press that nobody makes here
    return patchDeskState({ fileNote: 'Файл отдан на сохранение.' })
  }
  const dataBase64 = toBase64(new Uint8Array(await whole.arrayBuffer()))
  const result = await shell.saveFile({ dataBase64, fileName }).catch(() => ({ ok: false, canceled: false }))
  if (!isChannelOpen(link)) return
  const refused = result.canceled ? 'Сохранение отменено.' : 'Файл не сохранился.'
  patchDeskState({ fileNote: result.ok ? 'Файл сохранён.' : refused })
}
