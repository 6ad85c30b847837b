import { toHex } from '@/core/bytes'
import type { StickerType } from '@/xmpp/ports'

type StickerKind = StickerType['kind']

const TYPES: Record<Exclude<StickerKind, 'unknown'>, StickerType> = {
  tgs: { mime: 'application/x-tgsticker', ext: 'tgs', kind: 'tgs' },
  webm: { mime: 'video/webm', ext: 'webm', kind: 'webm' },
  gif: { mime: 'image/gif', ext: 'gif', kind: 'gif' },
  webp: { mime: 'image/webp', ext: 'webp', kind: 'webp' },
  jpeg: { mime: 'image/jpeg', ext: 'jpg', kind: 'jpeg' },
  png: { mime: 'image/png', ext: 'png', kind: 'png' },
}

/** How each format's files begin, in hex. */
const SIGNATURES: [RegExp, keyof typeof TYPES][] = [
  [/^1f8b/, 'tgs'],
  [/^1a45dfa3/, 'webm'],
  [/^47494638..../, 'gif'],
  [/^52494646.{8}57454250/, 'webp'],
  [/^ffd8ff/, 'jpeg'],
  [/^89504e47.{8}/, 'png'],
]

const DECLARED: [RegExp, keyof typeof TYPES][] = [
  [/webm/, 'webm'],
  [/gif/, 'gif'],
  [/png/, 'png'],
  [/jpe?g/, 'jpeg'],
  [/webp/, 'webp'],
  [/tgs/, 'tgs'],
]

/** What a sticker file really is: by its first bytes, else by the type that it declares. */
export async function sniffStickerType(file: Blob, declaredMime?: string): Promise<StickerType> {
  const start = toHex(new Uint8Array(await file.slice(0, 32).arrayBuffer()))
  const mime = (declaredMime || file.type).toLowerCase()
  const known =
    SIGNATURES.find(([signature]) => signature.test(start)) ?? DECLARED.find(([pattern]) => pattern.test(mime))
  return known ? TYPES[known[1]] : { mime: mime || 'image/webp', ext: 'webp', kind: 'unknown' }
}
