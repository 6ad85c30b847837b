import { CHAT_LIST_MIN_WIDTH } from '@/chat/list/listWidth'

/** What each row needs, for as long as its content stays the same. */
export type RowWidths = WeakMap<Element, number>

/** The width at which a row shows its whole title. The preview may be cut to nothing. */
function rowWidth(row: HTMLElement): number {
  const name = row.querySelector('.chat-row-name')
  const title = row.querySelector('.chat-row-title')
  const preview = row.querySelector('.chat-row-preview')
  if (!name?.lastElementChild || !title || !preview) return 0
  const line = name.getBoundingClientRect()
  const hidden = title.scrollWidth - title.clientWidth
  const nameNeeds = name.lastElementChild.getBoundingClientRect().right - line.left + hidden
  const previewLineNeeds = line.right - preview.getBoundingClientRect().right
  return row.offsetWidth - line.width + Math.max(nameNeeds, previewLineNeeds)
}

/** The narrowest list that cuts no title. Reads the layout only of rows that `known` lacks. */
export function minimalChatListWidth(list: HTMLElement, known: RowWidths): number {
  let widest = 0
  let first: HTMLElement | undefined
  for (const row of list.querySelectorAll<HTMLElement>('.chat-row:not(.skeleton)')) {
    first ??= row
    let width = known.get(row)
    if (width === undefined) known.set(row, (width = rowWidth(row)))
    widest = Math.max(widest, width)
  }
  // Paddings, borders and the scroll bar around the rows.
  const around = first ? list.offsetWidth - first.offsetWidth : 0
  return Math.max(CHAT_LIST_MIN_WIDTH, Math.ceil(widest + around) + 1)
}
