import type { Page } from '@playwright/test'
import { card, chatWith, heard, moves } from './support/callPage'
import { expect, type Someone, test } from './support/journey'

test.use({ wholeBrowser: true }) // a chosen loudspeaker keeps its id

const size = { viewport: { width: 1280, height: 800 } }

async function opensChat(person: Someone, other: Someone): Promise<Page> {
  const page = await person.opens(size)
  await chatWith(page, person, other)
  return page
}

const press = (page: Page, name: string) => card(page).getByRole('button', { name, exact: true }).click()
const composer = (page: Page) => page.getByRole('textbox').last()

/** The last of the browser's made-up outputs, as if it had been chosen in the settings. */
async function chooseSpeakers(page: Page): Promise<string> {
  await page.context().grantPermissions(['microphone']) // without it they have no ids
  const id = await page.evaluate(async () => {
    const devices = await navigator.mediaDevices.enumerateDevices()
    const { deviceId } = devices.findLast(({ kind }) => kind === 'audiooutput')!
    const state = { audioOutputId: deviceId, audioOutputExplicit: true }
    localStorage.setItem('tremzorchat-settings', JSON.stringify({ state, version: 0 }))
    return deviceId
  })
  await page.reload()
  return id
}

/** Where the peer's voice comes out; nothing stands for the system's choice. */
const output = (page: Page) =>
  page.evaluate(() => [...document.querySelectorAll('audio')].find(({ srcObject }) => srcObject)?.sinkId)

test('from the button in the chat to the farewell: both hear each other, and read the same code', async ({
  people,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const there = await anna.opens(size)
  const speakers = await chooseSpeakers(there)
  const [here] = await Promise.all([opensChat(boris, anna), chatWith(there, anna, boris)])
  await composer(here).fill('Вечером')
  await there.getByRole('button', { name: 'Позвонить' }).press('Enter')
  await expect(card(there)).toContainText('Звонок…')
  await expect(card(here)).toContainText('Входящий звонок')

  // What is meant for the text goes there, and answers nothing.
  await here.keyboard.press('Space')
  await here.keyboard.press('Escape')
  await expect(card(here)).toContainText('Входящий звонок')
  await expect(composer(here)).toHaveValue('Вечером ')
  await card(here).getByRole('button', { name: 'Ответить', exact: true }).press('Enter')
  for (const page of [there, here]) await expect(card(page)).toContainText('Звонок · На линии')
  await expect(card(here)).toBeFocused()
  await here.waitForTimeout(600) // a press so soon after a letter could not be meant for the call that came meanwhile
  await card(here).getByRole('button', { name: 'Выключить микрофон' }).click()
  await here.keyboard.press('Space') // meant for a text
  await card(here).getByRole('button', { name: 'Включить микрофон' }).press('Space')
  await expect(card(here).getByRole('button', { name: 'Выключить микрофон' })).toBeVisible()
  const code = card(there).getByRole('img', { name: /^Шифр звонка: DTLS, код сверки \d{3} \d{3}$/ })
  await expect(card(here).getByRole('img', { name: (await code.getAttribute('aria-label'))! })).toBeVisible()
  for (const page of [there, here]) await expect.poll(() => heard(page)).toBeGreaterThan(0.03)

  // The loudspeaker goes before the device of the settings, and leaves it there.
  await expect.poll(() => output(there)).toBe(speakers)
  await press(there, 'Вывод звука: Громкая связь')
  await there.getByRole('group', { name: 'Аудиовыход' }).getByRole('button', { name: 'Громкая связь' }).click()
  await expect.poll(() => output(there)).toBe('')
  expect(await there.evaluate(() => localStorage.getItem('tremzorchat-settings'))).toContain(speakers)
  await there.getByRole('button', { name: 'Закрыть настройки звука' }).click()

  // The call goes on above the text, which can be written on.
  await press(here, 'В чат – звонок продолжается')
  await expect(here.locator('html')).toHaveAttribute('data-call-pip', '1')
  await composer(here).fill('Вечером приду')
  await expect.poll(() => heard(here)).toBeGreaterThan(0.03)
  // The assistant lies beside the bar, also when another chat is opened meanwhile.
  await here.getByRole('button', { name: 'ТРЕ – помощник, вид и звук' }).click()
  for (const chat of ['Избранное', anna.name]) await here.getByRole('button', { name: chat }).first().click()
  const microphone = here.getByRole('button', { name: /^(Вы|В)ключить микрофон$/ })
  await expect(microphone).toBeInViewport({ ratio: 1 })
  for (let presses = 0; presses < 2; presses++) await microphone.click()
  await here.getByRole('button', { name: 'Закрыть ТРЕ' }).click()
  await here.getByRole('button', { name: 'Вернуться к звонку' }).click()
  await expect(card(here)).toContainText('Звонок · На линии')
  await press(here, 'В чат – звонок продолжается')

  await press(there, 'Положить трубку')
  await expect(card(there)).toContainText('Звонок · Разговор окончен')
  await expect(here.locator('html')).not.toHaveAttribute('data-call-pip')
  for (const page of [there, here]) await expect(card(page)).toBeHidden()
  await expect(composer(there)).toBeFocused() // and not the button, which would call again
  await expect(composer(here)).toHaveValue('Вечером приду')

  // The next call opens in full, although the last one ended as a bar.
  await expect(async () => {
    // A press right after the end was meant to hang up, and calls nobody.
    if (await card(here).isHidden()) await here.getByRole('button', { name: 'Позвонить' }).click()
    await expect(card(here)).toContainText('Звонок…', { timeout: 3000 })
  }).toPass()
  await press(there, 'Отклонить')
  for (const page of [there, here]) await expect(card(page)).toBeHidden()
})

test('a camera and a screen join the talk, and no button moves', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [there, here] = await Promise.all([opensChat(anna, boris), opensChat(boris, anna)])
  await there.getByRole('button', { name: 'Позвонить' }).click()
  await press(here, 'Ответить')
  for (const page of [there, here]) await expect(card(page)).toContainText('Звонок · На линии')
  const end = card(there).getByRole('button', { name: 'Положить трубку' })
  const place = await end.boundingBox()

  await press(there, 'Включить камеру')
  await expect(card(here)).toContainText('Видеозвонок · На линии')
  await expect(card(there).getByRole('button', { name: 'Выключить камеру', exact: true })).toBeVisible()
  await expect.poll(() => moves(here)).toBe(true)
  expect(await end.boundingBox()).toEqual(place)

  await press(there, 'Показать экран')
  await there.getByRole('switch', { name: 'Звук устройства' }).uncheck() // a page can't tell it from its own
  await there.getByRole('button', { name: 'Начать трансляцию' }).click()
  await expect(card(there).getByRole('button', { name: 'Остановить показ экрана' })).toBeVisible()
  expect(await end.boundingBox()).toEqual(place)
  await press(there, 'В чат – звонок продолжается')
  await expect(there.getByText('Виден ваш экран')).toBeVisible()
  await there.getByRole('button', { name: 'Остановить показ экрана' }).click()
  await expect(there.getByText('Вас видно')).toBeVisible()
  await there.getByRole('button', { name: 'Развернуть звонок' }).click()
  await press(there, 'Выключить камеру')
  await expect(card(here)).toContainText('Звонок · На линии')
})
