import type { Page } from '@playwright/test'
import { expect, test } from './support/journey'
import { signIn, untilRemembered } from './support/signIn'

const launcher = (page: Page) => page.getByRole('button', { name: 'ТРЕ – помощник, вид и звук' })
const panel = (page: Page) => page.getByRole('dialog', { name: 'ТРЕ', exact: true })
const field = (page: Page) => page.getByLabel('Вопрос или команда ТРЕ')
const press = (page: Page, name: string) => panel(page).getByRole('button', { name, exact: true }).click()
const says = (page: Page, text: string) => expect(panel(page).getByText(text, { exact: true })).toBeVisible()

async function ask(page: Page, question: string) {
  await field(page).fill(question)
  await page.keyboard.press('Enter')
}

test('people ask for places, chats and notes, teach it words and keep what they typed', async ({ people, space }) => {
  test.setTimeout(240_000) // a long talk
  const [anna, boris] = await people('anna', 'boris')
  const page = await anna.opens()
  await signIn(page, anna)
  await launcher(page).click()
  await expect(field(page)).toBeFocused()

  await ask(page, 'открой настройки звука')
  await says(page, 'Могу открыть нужный раздел.')
  await press(page, 'Звук →')
  const settings = page.getByRole('dialog', { name: 'Параметры' })
  await expect(settings.getByText('Устройство записи')).toBeVisible()
  await page.keyboard.press('Escape')
  await expect(settings).toBeHidden()
  await launcher(page).click()
  await says(page, 'Могу открыть нужный раздел.')

  // A note, which nothing but its own cross takes away
  await ask(page, 'создай заметку Рыбалка, текст взять удочки')
  await page.keyboard.press('Escape')
  await expect(panel(page)).toBeHidden()
  await page.getByRole('button', { name: boris.name }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Переименовать' }).click()
  await page.getByRole('textbox', { name: 'Имя контакта' }).fill('Борис')
  await page.keyboard.press('Enter')
  await launcher(page).click()
  await field(page).fill('найди за')
  await space.control('cut', anna.jid)
  await ask(page, 'который час') // while the connection is gone
  await field(page).fill('найди за')
  await expect(page.getByRole('button', { name: 'Борис' })).toBeVisible()
  await expect(panel(page).getByLabel('Текст заметки')).toHaveValue('взять удочки')
  await press(page, 'Сохранить заметку')
  await expect(page.getByRole('textbox', { name: 'Текст заметки' })).toHaveValue('взять удочки')
  await expect(panel(page)).toBeHidden()

  await launcher(page).click()
  await expect(field(page)).toHaveValue('найди за')
  await ask(page, 'создай заметку рыбалка')
  await press(page, 'Сохранить заметку')
  await says(page, 'Такое название уже есть. Уточните название.')
  await ask(page, 'запомни код') // its form stands below the note
  await expect(panel(page).getByLabel('Что запомнить')).toBeInViewport()
  await press(page, 'Закрыть черновик')

  // Words of her own, and things to remember
  await ask(page, 'фокус на 45 минут')
  await press(page, 'Запомнить фразу для действия Начать · 45 мин')
  await panel(page).getByLabel('Ваша фраза').fill('Работаем')
  await page.keyboard.press('Enter')
  await says(page, 'Сохранено «Работаем»')
  await ask(page, 'запомни купить хлеб')
  await press(page, 'Сохранить')
  await says(page, 'Запись сохранена.')

  await untilRemembered(page)
  await page.reload()
  await launcher(page).click()
  await ask(page, 'хэй тре, работаем')
  await says(page, 'Моя команда «Работаем»')
  await press(page, 'Начать · 45 мин →')
  await says(page, 'Таймер запущен.')
  await ask(page, 'покажи память')
  await says(page, 'купить хлеб')

  // Finding
  await ask(page, 'найди заметку про рыбалку')
  await press(page, 'Рыбалка →')
  await expect(page.getByRole('textbox', { name: 'Текст заметки' })).toHaveValue('взять удочки')
  await launcher(page).click()
  await ask(page, 'найди заметку про рыбалку и подготовь сообщение для Бориса')
  await press(page, 'Рыбалка')
  await panel(page)
    .getByRole('button', { name: /^Борис/ })
    .click()
  await press(page, 'Открыть чат с черновиком')
  const composer = page.getByLabel('Сообщение', { exact: true })
  await expect(composer).toHaveValue('Рыбалка\n\nвзять удочки')
  await launcher(page).click()
  await ask(page, 'найди заметку про рыбалку и подготовь сообщение для Бориса')
  await press(page, 'Рыбалка')
  await panel(page)
    .getByRole('button', { name: /^Борис/ })
    .click()
  await press(page, 'Открыть чат с черновиком')
  await says(page, 'Сохраните или завершите текущий черновик в чате, затем попробуйте снова.')

  await ask(page, 'меня не слышно')
  await says(page, 'Вы сейчас вне голосового разговора. Войдите в голос каюты и повторите проверку.')
  await press(page, 'Открыть Шаттл →')
  await expect(page.getByRole('heading', { name: 'Шаттл' })).toBeVisible()
})

test('a timer is due in all windows of the account', async ({ people }) => {
  test.setTimeout(180_000) // two pages sign in
  const [anna] = await people('anna')
  const page = await anna.opens()
  await signIn(page, anna)
  await untilRemembered(page)
  const second = await page.context().newPage()
  await second.goto(page.url())
  await launcher(second).waitFor()
  await launcher(page).click()
  await ask(page, 'таймер «чай» на 5 секунд')
  await says(page, 'Таймер «чай» на 5 с?')
  await press(page, 'Запустить · 5 с →')
  await says(page, 'Таймер «чай» запущен.')
  const due = (window: Page) => window.getByLabel('Таймер ТРЕ')
  for (const window of [page, second]) await expect(due(window)).toContainText('«чай» · Время вышло')
  await due(second).getByRole('button', { name: 'Готово' }).click()
  for (const window of [page, second]) await expect(due(window)).toBeHidden()
  expect(await page.evaluate(() => Object.keys(localStorage).filter((key) => key.includes('.timers.')))).toEqual([])
})
