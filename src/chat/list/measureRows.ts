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
  const rows = [...list.querySelectorAll<HTMLElement>('.chat-row:not(.skeleton)')]
  const changed = rows.filter((row) => !known.has(row))
  // Rows out of sight have no layout. Asked for one by one, each would cost a layout of its own.
  for (const row of changed) row.style.contentVisibility = 'visible'
  for (const row of changed) known.set(row, rowWidth(row))
  for (const row of changed) row.style.contentVisibility = ''

  const widest = rows.reduce((most, row) => Math.max(most, known.get(row)!), 0)
  // Paddings, borders and the scroll bar around the rows.
  const around = rows[0] ? list.offsetWidth - rows[0].offsetWidth : 0
  return Math.max(CHAT_LIST_MIN_WIDTH, Math.ceil(widest + around) + 1)
}
