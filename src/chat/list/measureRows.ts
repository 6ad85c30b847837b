import { CHAT_LIST_MIN_WIDTH } from '@/chat/list/listWidth'

/** How wide a row must be for one of its two lines, by what stands in that line. Many rows show the same time. */
export type LineWidths = Map<string, number>

/** The preview may be cut to nothing, so its text doesn't count. */
function contentOf(line: Element, row: Element): string {
  const parts = [...line.children].map((part) =>
    part.matches('.chat-row-preview') ? '' : `${part.getAttribute('class')}:${part.textContent}`,
  )
  return [row.className, ...parts].join('\n')
}

/** A title that is longer is cut: people choose their names themselves, and would leave the open chat no room. */
const LONGEST_TITLE = 480

/** The width of the row at which the line shows its whole title, or all that follows its preview. */
function neededWidth(line: Element, row: HTMLElement): number {
  const { left, right, width } = line.getBoundingClientRect()
  const around = row.offsetWidth - width
  const title = line.querySelector('.chat-row-title')
  if (!title) return around + right - line.firstElementChild!.getBoundingClientRect().right
  const needed = title.scrollWidth > LONGEST_TITLE ? 0 : title.scrollWidth
  return around + line.lastElementChild!.getBoundingClientRect().right - left + needed - title.clientWidth
}

/** The narrowest list that cuts no title. Reads the layout only of lines that `known` lacks, and keeps it up to date. */
export function minimalChatListWidth(list: HTMLElement, known: LineWidths): number {
  const rows = [...list.querySelectorAll<HTMLElement>('.chat-row:not(.skeleton)')]
  const lines = new Map<string, { line: Element; row: HTMLElement }>()
  for (const row of rows)
    for (const line of row.querySelectorAll('.chat-row-name, .chat-row-line'))
      lines.set(contentOf(line, row), { line, row })
  for (const content of known.keys()) if (!lines.has(content)) known.delete(content)

  const unknown = [...lines].filter(([content]) => !known.has(content))
  // Rows out of sight have no layout. Asked for one by one, each would cost a layout of its own.
  for (const [, { row }] of unknown) row.classList.add('chat-row-measured')
  for (const [content, { line, row }] of unknown) known.set(content, neededWidth(line, row))
  for (const [, { row }] of unknown) row.classList.remove('chat-row-measured')

  // Paddings, borders and the scroll bar around the rows.
  const around = rows[0] ? list.offsetWidth - rows[0].offsetWidth : 0
  return Math.max(CHAT_LIST_MIN_WIDTH, Math.ceil(Math.max(0, ...known.values()) + around) + 1)
}
