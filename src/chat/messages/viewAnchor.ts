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

/** The first message row that reaches below a height of the window. The lines between rows come and go. */
function rowAt(content: Element, y: number): Element | undefined {
  const block = firstFrom(childAt(content, y), '.msgs-block')
  return block && firstFrom(childAt(block, y), '[data-msg-key]')
}

/** A jump puts its message at the top. Whoever scrolls by hand looks at the middle, with growing pictures above it. */
type Place = 'top' | 'middle'

/**
 * Keeps a message in its place in the view while rows above it are added, drawn at last or grow with their pictures.
 * Browsers do that too, but not at the very top, and not all of them.
 */
export function createViewAnchor(area: HTMLElement, content: HTMLElement) {
  let anchor: { row: Element; offset: number } | undefined
  let place: Place = 'top'
  const offsetOf = (row: Element) => row.getBoundingClientRect().top - content.getBoundingClientRect().top

  /** To be called after every scroll. */
  const mark = (next: Place) => {
    place = next
    const row = rowAt(content, area.getBoundingClientRect().top + (place === 'top' ? PEEP_PX : area.clientHeight / 2))
    anchor = row && { row, offset: offsetOf(row) }
  }
  /** To be called when the content may have changed, before it is painted. Answers by how much the view moved. */
  const restore = (): number => {
    if (!anchor?.row.isConnected) {
      mark(place)
      return 0
    }
    const before = area.scrollTop
    const growth = offsetOf(anchor.row) - anchor.offset
    if (growth) area.scrollTop += growth
    // A photo first shrinks to its frame. At the very top the view can't follow that, and what grows then counts less.
    const moved = area.scrollTop - before
    anchor.offset += moved
    return moved
  }
  return { mark, restore }
}

export type ViewAnchor = ReturnType<typeof createViewAnchor>
