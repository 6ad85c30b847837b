import { recordOf } from '@/core/json'
import { sendPointerMark } from '@/domvara/ports'
import { slidingWindowAdmit } from '@/domvara/signs/slidingWindow'
import { held } from '@/domvara/state/heldBeside'
import type { PointerMark } from '@/domvara/state/records'
import { newShuttleId } from '@/domvara/state/shuttleId'
import { getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'
import { DONE, NOT_ACTIVE, refused, type ShuttleResult } from '@/domvara/state/shuttleResult'

const LIFETIME_MS = 2500
const MOST_SHOWN = 20
const OWNER_LENGTH = 80
const RATE = { windowMs: 2000, most: 8 }

type Place = Pick<PointerMark, 'owner' | 'x' | 'y'>

const isShare = (value: unknown): value is number => typeof value === 'number' && value >= 0 && value <= 1

/** A mark as it may come from anybody; null for anything else. */
export function validPointer(value: unknown): Place | null {
  const { owner, x, y } = recordOf(value)
  const isOwner = typeof owner === 'string' && owner.length > 0 && owner.length <= OWNER_LENGTH
  return isOwner && isShare(x) && isShare(y) ? { owner, x, y } : null
}

function showPointer({ owner, x, y }: Place, name: string): void {
  const id = newShuttleId()
  const mark = { id, owner, x, y, name, at: Date.now() }
  setShuttleState({ pointers: [...getShuttleState().pointers, mark].slice(-MOST_SHOWN) })
  setTimeout(() => {
    const { pointers } = getShuttleState()
    const left = pointers.filter((other) => other.id !== id)
    if (left.length < pointers.length) setShuttleState({ pointers: left })
  }, LIFETIME_MS)
}

/** Points at a place of somebody's screen. */
export function pointAt(owner: string, x: number, y: number): ShuttleResult {
  const { channelId, displayName } = getShuttleState()
  if (!channelId) return NOT_ACTIVE
  const stamps = slidingWindowAdmit(held.pointerStamps, Date.now(), RATE.windowMs, RATE.most)
  if (!stamps) return refused('Указка отдыхает: не больше восьми отметок за две секунды.')
  held.pointerStamps = stamps
  const mark = validPointer({ owner, x, y })
  if (!mark) return refused('Отметка вне картинки.')
  sendPointerMark(mark)
  showPointer(mark, `${displayName} (вы)`)
  return DONE
}
