import { parseJson, recordOf } from '@/core/json'
import type { DeskMonitor, DeskQuality } from '@/link/desk/deskState'
import { deskKeyCode } from '@/link/desk/keyCodes'

/** One message of the channel. Points are parts of the shown screen, from 0 to 1. */
export type DeskMessage =
  | { t: 'mons'; items: DeskMonitor[] }
  /** "watching" without an id: the monitor is gone, and none is shown. Older versions drop that. */
  | { t: 'watch' | 'watching'; id: string }
  | { t: 'arm' | 'voice'; on: boolean }
  /** `b`: 0 move, 1 and 2 the left button down and up, 3 and 4 the right, 5 and 6 the middle one. */
  | { t: 'ptr'; x: number; y: number; b: number }
  /** Positive: away from the user, and to the right. */
  | { t: 'wheel'; x: number; y: number; dx: number; dy: number }
  | { t: 'key'; code: string; down: boolean }
  | { t: 'text'; text: string }
  | { t: 'clip' | 'chat'; text: string }
  | { t: 'file'; id: string; name: string; size: number }
  | { t: 'chunk'; id: string; i: number; b64: string }
  | { t: 'file-end'; id: string; n: number }
  | { t: 'quality'; q: DeskQuality }

/** Lets a button or key go. */
export const isRelease = (message: DeskMessage): boolean =>
  message.t === 'key' ? !message.down : message.t === 'ptr' && message.b > 0 && message.b % 2 === 0

const LONGEST_FRAME = 20_000
/** A copied text of 16,000 signs, each of which may need six here. */
const LONGEST_CLIP_FRAME = 100_000
const MOST_MONITORS = 8
export const LONGEST_TEXT = 128
export const FURTHEST_WHEEL = 2400
export const LARGEST_FILE = 104_857_600
const MOST_PIECES = 12_000

export const isScreenSourceId = (id: unknown): id is string =>
  typeof id === 'string' && /^screen:[A-Za-z0-9_:.-]{1,190}$/.test(id)

const isShare = (value: unknown): value is number => typeof value === 'number' && value >= 0 && value <= 1
const isWhole = (value: unknown, from: number, to: number): value is number =>
  Number.isInteger(value) && (value as number) >= from && (value as number) <= to
const isText = (value: unknown, longest: number): value is string =>
  typeof value === 'string' && value !== '' && value.length <= longest
const isFileId = (value: unknown): value is string => typeof value === 'string' && /^[a-z0-9]{6,16}$/.test(value)

const DIRECTION_SIGNS = /[\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/g

/** Without control characters up to the given one, but with those that are to stay. */
const strip = (text: string, upTo: string, kept = ''): string =>
  text.replaceAll(/\p{Cc}/gu, (control) => (control <= upTo && !kept.includes(control) ? '' : control))

/** Also without the signs that turn the direction of writing: they make a program look like a picture. */
const cleanName = (value: unknown): string =>
  typeof value === 'string' ? strip(value, '\u001F').replaceAll(DIRECTION_SIGNS, '').trim().slice(0, 180) : ''

/** What can be typed. */
export const cleanTypedText = (text: string): string => strip(text, '\u007F')

const cleanChat = (text: string): string => strip(text, '\u001F', '\t\n').trim()

function readMonitors(items: unknown): DeskMonitor[] | null {
  if (!Array.isArray(items) || items.length === 0) return null
  const monitors: DeskMonitor[] = []
  for (const item of items.slice(0, MOST_MONITORS) as unknown[]) {
    const { id, name } = (item ?? {}) as Fields
    if (!isScreenSourceId(id)) return null
    monitors.push({ id, name: cleanName(name).slice(0, 40) || 'Монитор' })
  }
  return monitors
}

type Fields = Record<string, unknown>
type Reader = (fields: Fields) => DeskMessage | null

const readSwitch =
  (t: 'arm' | 'voice'): Reader =>
  ({ on }) =>
    typeof on === 'boolean' ? { t, on } : null
const readText =
  (t: 'text' | 'clip' | 'chat', longest: number, clean: (text: string) => string): Reader =>
  ({ text }) => {
    const cleaned = typeof text === 'string' ? clean(text) : ''
    return isText(cleaned, longest) ? { t, text: cleaned } : null
  }

const READERS = new Map<unknown, Reader>([
  ['watch', ({ id }) => (isScreenSourceId(id) ? { t: 'watch', id } : null)],
  ['watching', ({ id }) => (id === '' || isScreenSourceId(id) ? { t: 'watching', id } : null)],
  ['arm', readSwitch('arm')],
  ['voice', readSwitch('voice')],
  ['text', readText('text', LONGEST_TEXT, cleanTypedText)],
  ['clip', readText('clip', 16_000, (text) => text)],
  ['chat', readText('chat', 2000, cleanChat)],
  [
    'mons',
    ({ items }) => {
      const monitors = readMonitors(items)
      return monitors && { t: 'mons', items: monitors }
    },
  ],
  ['ptr', ({ x, y, b }) => (isShare(x) && isShare(y) && isWhole(b, 0, 6) ? { t: 'ptr', x, y, b } : null)],
  [
    'wheel',
    ({ x, y, dx, dy }) => {
      const turns = [dx, dy].every((delta) => isWhole(delta, -FURTHEST_WHEEL, FURTHEST_WHEEL)) && (dx !== 0 || dy !== 0)
      return turns && isShare(x) && isShare(y) ? { t: 'wheel', x, y, dx: dx as number, dy: dy as number } : null
    },
  ],
  [
    'key',
    ({ code, down }) =>
      typeof code === 'string' && typeof down === 'boolean' && deskKeyCode(code) !== null
        ? { t: 'key', code, down }
        : null,
  ],
  [
    'file',
    ({ id, name, size }) => {
      const cleaned = cleanName(name)
      return isFileId(id) && cleaned && isWhole(size, 1, LARGEST_FILE) ? { t: 'file', id, name: cleaned, size } : null
    },
  ],
  [
    'chunk',
    ({ id, i, b64 }) =>
      isFileId(id) && isWhole(i, 0, MOST_PIECES) && isText(b64, 16_000) && /^[A-Za-z0-9+/=]+$/.test(b64)
        ? { t: 'chunk', id, i, b64 }
        : null,
  ],
  ['file-end', ({ id, n }) => (isFileId(id) && isWhole(n, 1, MOST_PIECES) ? { t: 'file-end', id, n } : null)],
  ['quality', ({ q }) => (q === 'auto' || q === 'sharp' || q === 'fast' ? { t: 'quality', q } : null)],
])

/** The message in its cleaned form; null for anything that isn't one. */
export function parseDeskMessage(frame: unknown): DeskMessage | null {
  if (typeof frame !== 'string' || frame.length < 2 || frame.length > LONGEST_CLIP_FRAME) return null
  const fields = recordOf(parseJson(frame))
  if (frame.length > LONGEST_FRAME && fields.t !== 'clip') return null
  return READERS.get(fields.t)?.(fields) ?? null
}
