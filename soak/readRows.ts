import type { Locator, Page } from '@playwright/test'

/** One message as the open chat shows it. */
export interface Row {
  id: string
  /** Of a file, "file" and its id. */
  text: string
  mine: boolean
  /** The sentence beside an own text that tells how far it got. */
  state: string
}

const messagesOf = (page: Page): Locator => page.getByRole('log', { name: 'Сообщения' })

/** The last rows that the open chat has drawn just now. */
export const drawnRows = (page: Page, most = Infinity): Promise<Row[]> =>
  page.evaluate(
    (count) =>
      [...document.querySelectorAll('[data-msg-key]')].slice(-count).map((row) => ({
        id: row.getAttribute('data-msg-id') ?? '',
        text: row.querySelector('.msg-media')
          ? `file ${row.getAttribute('data-msg-id')}`
          : (row.querySelector('.msg-text')?.textContent ?? ''),
        mine: row.classList.contains('msg-own'),
        state: row.querySelector('.delivery')?.getAttribute('aria-label') ?? '',
      })),
    most,
  )

/** Scrolls to one end of the chat. The view draws rows as it moves; once nothing changes for a while, it is there. */
const scrollTo = (page: Page, end: 'beginning' | 'end') =>
  messagesOf(page).evaluate(async (area, upwards) => {
    const look = () => `${area.scrollHeight} ${area.querySelector('[data-msg-key]')?.id}`
    const mayStop = () => !upwards || area.querySelector('.msgs-archive')?.textContent === 'Начало переписки'
    for (let last = '', calm = 0; calm < (mayStop() ? 15 : 1000); last = look()) {
      area.scrollTop = upwards ? 0 : area.scrollHeight
      area.dispatchEvent(new Event('scroll'))
      await new Promise((resolve) => setTimeout(resolve, 30))
      calm = look() === last ? calm + 1 : 0
    }
  }, end === 'beginning')

/** Scrolls the open chat up to its beginning and reads all of it. */
export async function readRows(page: Page): Promise<Row[]> {
  await scrollTo(page, 'beginning')
  const rows = await drawnRows(page)
  await scrollTo(page, 'end')
  return rows
}
