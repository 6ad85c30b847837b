/** So long it is known where the rows stood. */
export const VIEWS_KEPT_MS = 3000

/** A row that only peeps in is no anchor: the message that was jumped to stands right below such a one. */
const PEEP_PX = 12

/** The first child that reaches below a height of the window; the last one when none does. */
function childAt({ children }: Element, y: number): Element | undefined {
  let low = 0
  let high = children.length - 1
  while (low < high) {
    const middle = (low + high) >> 1
    if (children[middle]!.getBoundingClientRect().bottom <= y) low = middle + 1
    else high = middle
  }
  return children[low]
}

/** The element itself, or the next one beside it that is of this kind. */
function firstFrom(element: Element | null | undefined, kind: string): Element | undefined {
  while (element && !element.matches(kind)) element = element.nextElementSibling
  return element ?? undefined
}

const BLOCK = '.msgs-block'
const ROW = '[data-msg-key]'

/** The first message row that reaches below a height of the window. The lines between rows come and go. */
function rowAt(content: Element, y: number): Element | undefined {
  const block = firstFrom(childAt(content, y), BLOCK)
  return block && firstFrom(childAt(block, y), ROW)
}

const rowAfter = (row: Element): Element | undefined =>
  firstFrom(row.nextElementSibling, ROW) ??
  firstFrom(firstFrom(row.parentElement!.nextElementSibling, BLOCK)?.firstElementChild, ROW)

/** The rows between two heights of the window, and where each of them stands. */
function rowsBetween(content: Element, top: number, end: number): { row: Element; top: number; bottom: number }[] {
  const rows = []
  for (let row = rowAt(content, top), y = top; row && y < end; row = rowAfter(row)) {
    const place = row.getBoundingClientRect()
    y = place.bottom
    rows.push({ row, top: place.top, bottom: y })
  }
  return rows
}

/** A jump puts its message at the top. Whoever scrolls by hand looks at the middle, with growing pictures above it. */
type Place = 'top' | 'middle'

/** With his text the quote above the field goes, and gives its room to the list a moment later. */
const FORESEEN_MS = 200

/**
 * Keeps a message in its place in the view while rows above it are added, drawn at last or grow with their pictures.
 * Browsers do that too, but not at the very top, and not all of them.
 *
 * A text that comes at the end does move the others, perhaps just as somebody presses one: `rowSeen` knows which, and
 * `layThere` what he can have meant.
 */
export function createViewAnchor(area: HTMLElement, content: HTMLElement) {
  let anchor: { row: Element; offset: number } | undefined
  let place: Place = 'top'
  /** Where the rows have stood since the user's hand last moved them, and from when on. */
  let views: { at: number; rows: ReturnType<typeof rowsBetween> }[] = []
  let foreseenUntil = -Infinity
  const noteView = () => {
    const at = performance.now()
    const { top, bottom } = area.getBoundingClientRect()
    if (at < foreseenUntil) views = []
    const seen = views.findLastIndex((view) => view.at <= at - VIEWS_KEPT_MS)
    views = [...views.slice(Math.max(0, seen)), { at, rows: rowsBetween(content, top, bottom) }]
  }
  const offsetOf = (row: Element) => row.getBoundingClientRect().top - content.getBoundingClientRect().top

  const choose = () => {
    const row = rowAt(content, area.getBoundingClientRect().top + (place === 'top' ? PEEP_PX : area.clientHeight / 2))
    anchor = row && { row, offset: offsetOf(row) }
  }

  /** To be called after every scroll. */
  const mark = (next: Place) => {
    place = next
    if (place === 'middle') views = []
    choose()
    noteView()
  }
  /** To be called when the content may have changed, before it is painted. Answers by how much the view moved. */
  const restore = (): number => {
    const before = area.scrollTop
    if (anchor?.row.isConnected) {
      const growth = offsetOf(anchor.row) - anchor.offset
      if (growth) area.scrollTop += growth
      // A photo first shrinks to its frame. At the very top the view can't follow that, and what grows then counts less.
      anchor.offset += area.scrollTop - before
    } else choose()
    noteView()
    return area.scrollTop - before
  }
  /** The rows are about to move by the user's own doing: whoever sends a text, or deletes one, sees that coming. */
  const foresee = () => void (foreseenUntil = performance.now() + FORESEEN_MS)
  /** What was in view then, if something other than the user's hand may have moved it. */
  const rowsThen = (then: number) => {
    const seen = views.findLast(({ at }) => at <= then) ?? views[0]
    return seen === views.at(-1) ? undefined : seen?.rows
  }
  /** The row that lay at this height of the window then. */
  const rowSeen = (y: number, then: number): Element | undefined =>
    rowsThen(then)?.find(({ bottom }) => y < bottom)?.row
  /** Whether a part of a row lay at this height of the window then; nothing where no row can have moved. */
  const layThere = (part: Element, y: number, then: number): boolean | undefined => {
    const rows = rowsThen(then)
    const row = part.closest(ROW)
    if (!rows || !row) return undefined
    const before = rows.find((each) => each.row === row)
    const { top, bottom } = part.getBoundingClientRect()
    const there = before && y + row.getBoundingClientRect().top - before.top
    return there !== undefined && there >= top && there <= bottom
  }
  return { mark, restore, foresee, rowSeen, layThere }
}

export type ViewAnchor = ReturnType<typeof createViewAnchor>
