import type { DeskMonitor, DeskQuality } from '@/link/desk/deskState'

/** 0 move, then down and up of the left, right and middle button. */
export type PointerButton = 0 | 1 | 2 | 3 | 4 | 5 | 6

/** One message of the channel. Points are parts of the shown screen, from 0 to 1. */
export type DeskMessage =
  | { t: 'mons'; items: DeskMonitor[] }
  | { t: 'watch' | 'watching'; id: string }
  | { t: 'arm' | 'voice'; on: boolean }
  | { t: 'ptr'; x: number; y: number; b: PointerButton }
  /** Positive: away from the user, and to the right. */
  | { t: 'wheel'; x: number; y: number; dx: number; dy: number }
  | { t: 'key'; code: string; down: boolean }
  | { t: 'text' | 'clip' | 'chat'; text: string }
  | { t: 'file'; id: string; name: string; size: number }
  | { t: 'chunk'; id: string; i: number; b64: string }
  | { t: 'file-end'; id: string; n: number }
  | { t: 'quality'; q: DeskQuality }

export const isScreenSourceId = (id: unknown): id is string =>
  typeof id === 'string' && /^screen:[A-Za-z0-9_:.-]{1,190}$/.test(id)
