import type { DancerSlot } from '@/dancer/figure/limbs'

export const MOST_DANCERS = 10

export interface Place extends DancerSlot {
  /** From the left, in a row of so many. */
  seat: number
  row: number
}

/** The part of the picture where figures have room, in CSS pixels. */
export interface DanceFloor {
  top: number
  height: number
}

/** Nobody could be recognised in less. */
const LOWEST_FLOOR = 100

export interface StageLayout {
  columnWidth: number
  /** Those in the back rows come first, so that whoever stands in front is drawn over them. */
  places: Place[]
}

/** Rows of dancers with room for their arms, each in the middle; whoever is alone stands a little to the right. */
export function stageLayout(width: number, { top, height }: DanceFloor, wanted: number): StageLayout {
  const count = height < LOWEST_FLOOR ? 0 : Math.min(MOST_DANCERS, wanted)
  const columns = Math.min(Math.max(1, count), Math.max(1, Math.floor(width / 145)))
  const rows = Math.max(1, Math.ceil(count / columns))
  const rowHeight = (0.9 * height) / rows
  const columnWidth = width / columns
  const alone = count === 1
  const unit = Math.min(rowHeight / 208, columnWidth / (alone ? 230 : 205))
  const travel = Math.min(columnWidth * (alone ? 0.28 : 0.2), 115 * unit)
  const places = Array.from({ length: count }, (_, k): Place => {
    const line = Math.floor(k / columns)
    const seat = k - line * columns
    const row = Math.min(columns, count - line * columns)
    return {
      x: alone ? 0.56 * width : width / 2 + (seat - (row - 1) / 2) * columnWidth,
      floor: top + 0.96 * height - (rows - line - 1) * rowHeight,
      unit,
      travel,
      seat,
      row,
    }
  })
  return { columnWidth, places }
}
