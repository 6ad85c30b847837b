import type { Locator, Page } from '@playwright/test'

/** A step that takes longer has met a fault; the person then closes what is open and begins again. */
const step = { timeout: 10_000 }
const TRIES = 20

const rowOf = (dialog: Locator, id: string) => dialog.getByRole('listitem').filter({ hasText: `ID ${id}` })

async function persist(page: Page, work: () => Promise<void>): Promise<void> {
  for (let tries = 1; ; tries++) {
    try {
      // A notice that stays may lie over the menu.
      for (const close of await page.getByRole('button', { name: 'Закрыть уведомление' }).all())
        await close.click(step).catch(() => {})
      return await work()
    } catch (error) {
      if (tries === TRIES) throw error
      while (await page.getByRole('dialog').or(page.getByRole('alertdialog')).or(page.getByRole('menu')).count())
        await page.keyboard.press('Escape')
    }
  }
}

/** In the open chat: the user's word on these devices of that person. */
export const vouchForContact = (page: Page, ids: readonly string[]): Promise<void> =>
  persist(page, async () => {
    await page.getByRole('button', { name: 'Ещё', exact: true }).last().click(step)
    await page.getByRole('menuitem', { name: 'Устройства OMEMO…' }).click(step)
    const dialog = page.getByRole('dialog', { name: 'Устройства OMEMO' })
    for (const row of ids.map((id) => rowOf(dialog, id))) {
      if ((await row.innerText(step)).includes('Проверено')) continue
      await row.getByRole('button', { name: 'Подтвердить отпечаток' }).click(step)
      await page.getByRole('button', { name: 'Доверять устройству' }).click(step)
      await row.getByText('Проверено').waitFor(step)
    }
    await dialog.getByRole('button', { name: 'Готово' }).click(step)
  })

/** The same for other devices of the own account, in any open chat. A new device trusts those that were there. */
export const vouchForOwnDevices = (page: Page, ids: readonly string[]): Promise<void> =>
  persist(page, async () => {
    await page.getByRole('button', { name: 'Настройки шифрования' }).click(step)
    const dialog = page.getByRole('dialog', { name: 'Параметры' })
    for (const row of ids.map((id) => rowOf(dialog, id))) {
      if (!(await row.innerText(step)).includes('Проверить')) continue
      await row.getByRole('button', { name: 'Проверить', exact: true }).click(step)
      await page.getByRole('button', { name: 'Отпечатки совпадают' }).click(step)
      await row.getByText('Проверено').waitFor(step)
    }
    await dialog.getByRole('button', { name: 'Закрыть' }).click(step)
  })
