import { currentDeskLink, sendDeskMessage } from '@/link/desk/deskLink'
import { cleanTypedText, type DeskMessage, FURTHEST_WHEEL, isRelease, LONGEST_TEXT } from '@/link/desk/deskMessage'
import { getDeskState } from '@/link/desk/deskState'
import { deskKeyCode } from '@/link/desk/keyCodes'
import { getLinkSession } from '@/link/session/sessionState'

/* Viewer: what the user does in the picture. Nothing leaves while the other computer doesn't allow control. */

/** A broken connection would keep presses for later, when another window may be in front. */
export const canControlDesk = (): boolean => getDeskState().peerArmed && !getLinkSession().lost

function send(message: DeskMessage): void {
  const link = currentDeskLink()
  const leaves = canControlDesk() || (isRelease(message) && getDeskState().peerArmed)
  if (leaves && link?.role === 'watch' && link.trusted?.mode !== 'view') sendDeskMessage(message, link)
}

const isPoint = (x: number, y: number) => Math.min(x, y) >= 0 && Math.max(x, y) <= 1 // false for NaN

/** A point of the other screen, from 0 to 1, and what the button did there: see `DeskMessage`. */
export function sendDeskPointer(x: number, y: number, b: number): void {
  if (isPoint(x, y) && Number.isInteger(b) && b >= 0 && b <= 6) send({ t: 'ptr', x, y, b })
}

const wheelStep = (delta: number) => Math.min(FURTHEST_WHEEL, Math.max(-FURTHEST_WHEEL, Math.round(delta))) || 0 // no -0

export function sendDeskWheel(x: number, y: number, right: number, up: number): void {
  if (!isPoint(x, y) || !Number.isFinite(right) || !Number.isFinite(up)) return
  const [dx, dy] = [wheelStep(right), wheelStep(up)]
  if (dx !== 0 || dy !== 0) send({ t: 'wheel', x, y, dx, dy })
}

export function sendDeskKey(code: string, down: boolean): void {
  if (deskKeyCode(code) !== null) send({ t: 'key', code, down })
}

/** Long texts travel in pieces; none of them ends in the middle of a character. */
export function sendDeskText(typed: string): void {
  const text = cleanTypedText(typed)
  for (let at = 0; at < text.length;) {
    let end = Math.min(at + LONGEST_TEXT, text.length)
    if (end < text.length && /[\uD800-\uDBFF]/.test(text[end - 1]!)) end--
    send({ t: 'text', text: text.slice(at, end) })
    at = end
  }
}
