import type { Page } from '@playwright/test'

/** One message as the open chat shows it. */
export interface Row {
  id: string
  text: string
  mine: boolean
  /** The sentence beside an own text that tells how far it got. */
  state: string
}

/** Scrolls the open chat up to its beginning and reads all of it. */
export async function readRows(page: Page): Promise<Row[]> {
  return page.getByRole('log', { name: 'Сообщения' }).evaluate(async (area) => {
    const rows = () => [...area.querySelectorAll<HTMLElement>('[data-msg-key]')]
    const isWhole = () => area.querySelector('.msgs-archive')?.textContent === 'Начало переписки'
    // The view draws rows as it moves; once nothing more comes for some frames, all are there.
    for (let count = -1, calm = 0; calm < 20;) {
      area.scrollTop = 0
      area.dispatchEvent(new Event('scroll'))
      await new Promise((resolve) => setTimeout(resolve, 30))
      calm = isWhole() && rows().length === count ? calm + 1 : 0
      count = rows().length
    }
    return rows().map((row) => ({
      id: row.dataset.msgId ?? '',
      text: row.querySelector('.msg-text')?.textContent ?? '',
      mine: row.classList.contains('msg-own'),
      state: row.querySelector('.delivery')?.getAttribute('aria-label') ?? '',
    }))
  })
}
