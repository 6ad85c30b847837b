import { devices, type Page } from '@playwright/test'
import { confirmDevices } from './support/devices'
import { pick } from './support/files'
import { clickTwice, hold, tap, tapTwice } from './support/fingers'
import { expect, test } from './support/journey'
import { message } from './support/messages'
import { signInWithKeys } from './support/signIn'

/** Whether a press would meet it in the very moment in which it comes. */
const takesPressAtOnce = (page: Page, selector: string): Promise<boolean> =>
  page.evaluate(
    (wanted) =>
      new Promise<boolean>((tell) => {
        const watch = new MutationObserver(() => {
          const come = document.querySelector(wanted)
          if (!come) return
          watch.disconnect()
          const { x, y, width, height } = come.getBoundingClientRect()
          tell(come.contains(document.elementFromPoint(x + width / 2, y + height / 2)))
        })
        watch.observe(document.body, { childList: true, subtree: true })
      }),
    selector,
  )

test('whoever presses everything twice gets what one press does, with a finger and with a mouse', async ({
  people,
}) => {
  test.slow() // two browsers
  const [anna, boris] = await people('anna', 'boris')
  const phone = await anna.opens(devices['Pixel 7'])
  const desk = await boris.opens()
  await Promise.all([signInWithKeys(phone, anna), signInWithKeys(desk, boris)])
  const both = [phone, desk]
  const pressed = (name: string) => (page: Page) => page.getByRole('button', { name, exact: true }).last()
  const send = pressed('Отправить')
  const rows = (page: Page) => page.locator('[data-msg-id]')

  await tapTwice(phone, phone.getByRole('button', { name: boris.name }))
  await clickTwice(desk, desk.getByRole('button', { name: anna.name }))
  await phone.getByLabel('Сообщение', { exact: true }).fill('с телефона')
  await tapTwice(phone, send(phone))
  await confirmDevices(phone)
  await expect(message(desk, 'с телефона')).toBeVisible()
  await desk.getByLabel('Сообщение', { exact: true }).fill('с компьютера')
  await clickTwice(desk, send(desk))
  await confirmDevices(desk)
  await expect(message(phone, 'с компьютера')).toBeVisible()
  await desk.keyboard.press('Space') // pressed whatever a second press had left the focus to
  for (const page of both)
    await expect(page.getByRole('button', { name: 'Голосовое' })).toHaveAttribute('aria-pressed', 'false')

  // A photo stays open
  await pick(phone, 'кот.png', await phone.screenshot(), 'image/png')
  const picked = phone.getByAltText('кот.png')
  await tap(phone, picked) // to see which one it is
  await phone.waitForTimeout(600)
  await expect(picked).toBeVisible()
  await tapTwice(phone, send(phone))
  const viewer = (page: Page) => page.getByRole('dialog', { name: 'Просмотр' })
  for (const [page, twice] of [
    [phone, tapTwice],
    [desk, clickTwice],
  ] as const) {
    await twice(page, page.getByRole('log').getByAltText(/Фото|кот/)) // not while it still stands above the field
    await page.waitForTimeout(600) // a tap that closes it does so late
    await expect(viewer(page)).toBeVisible()
    await page.keyboard.press('Escape')
  }

  // What opens is no answer to itself
  const count = await rows(phone).count()
  await hold(phone, message(phone, 'с компьютера').locator('.msg-text'))
  await tapTwice(phone, phone.getByRole('menuitem', { name: 'Переслать' }))
  await expect(phone.getByRole('menuitem', { name: 'Избранное' })).toBeVisible()
  await phone.keyboard.press('Escape')
  expect(await rows(phone).count()).toBe(count)
  await hold(phone, message(phone, 'с компьютера').locator('.msg-text'))
  await tapTwice(phone, phone.getByRole('menuitem', { name: 'Реакция' }))
  await expect(phone.getByRole('dialog', { name: 'Выбрать реакцию' })).toBeVisible()
  await phone.keyboard.press('Escape')
  await expect(phone.locator('.reaction')).toHaveCount(0)

  // Where each press counts, both do
  await clickTwice(desk, pressed('Смайлы и стикеры')(desk))
  await clickTwice(desk, desk.getByRole('button', { name: '👍' }).last())
  await expect(desk.getByLabel('Сообщение', { exact: true })).toHaveValue(/^ ?👍👍$/)

  // The next text is where the smileys for this one come up
  const early = takesPressAtOnce(phone, '.quick-reactions button')
  await tap(phone, message(phone, 'с телефона').locator('.msg-text'))
  expect(await early).toBe(false)
  await phone.keyboard.press('Escape')

  // And two taps on a text are a gesture
  await tapTwice(phone, message(phone, 'с компьютера').locator('.msg-text'))
  await expect(message(desk, 'с компьютера')).toContainText('🪐')

  // A call comes up under a finger that is on its way to the chat
  const answered = takesPressAtOnce(phone, '.call-decision button')
  await pressed('Позвонить')(desk).click()
  expect(await answered).toBe(false)
  await pressed('Отклонить')(phone).click()
  await expect(pressed('Позвонить')(desk)).toBeVisible()
})
