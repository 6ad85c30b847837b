import { devices, type Page } from '@playwright/test'
import { confirmDevices } from './support/devices'
import { clickTwice, middleOf, tap } from './support/fingers'
import { enterGroup, typeGroupName } from './support/groups'
import { expect, test } from './support/journey'
import { caughtUp, signIn, signInWithKeys } from './support/signIn'

const field = (page: Page) => page.getByRole('textbox', { name: 'Сообщение', exact: true })

test('whatever was pressed with the mouse: what one types stands in the field, and Enter sends it', async ({
  people,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await here.getByRole('button', { name: boris.name }).click()
  await field(here).fill('Начало')
  await here.keyboard.press('Enter')
  await confirmDevices(here)

  const chat = here.getByRole('region', { name: boris.name })
  const press = (name: string) => chat.getByRole('button', { name, exact: true }).click()
  const smile = async () => {
    await press('Смайлы и стикеры')
    await here.getByRole('button', { name: '🚀' }).click()
  }
  const refusedCall = async () => {
    await press('Позвонить')
    await there.getByRole('button', { name: 'Отклонить' }).click()
    await expect(here.getByRole('dialog')).toBeHidden()
  }
  const presses: Record<string, () => Promise<unknown>> = {
    'на слово': () => chat.getByText('Начало', { exact: true }).click(),
    'в пустоту': () => chat.getByRole('log').click({ position: { x: 5, y: 5 } }),
    'на смайл': smile,
    'на звонок': refusedCall,
  }
  for (const [where, act] of Object.entries(presses)) {
    await here.keyboard.type('Нажму')
    await act()
    await here.keyboard.type(` ${where}`)
    await here.keyboard.press('Enter')
    await expect(
      chat.getByText(where === 'на смайл' ? 'Нажму🚀 на смайл' : `Нажму ${where}`, { exact: true }),
    ).toBeVisible()
    await expect(here.getByRole('dialog')).toBeHidden()
  }

  // He marks words of a message, and writes on.
  const word = (await chat.getByText('Начало', { exact: true }).boundingBox())!
  await here.mouse.move(word.x + 2, word.y + 9)
  await here.mouse.down()
  await here.mouse.move(word.x + 40, word.y + 9, { steps: 3 })
  await here.mouse.up()
  expect(await here.evaluate(() => getSelection()!.toString())).not.toBe('')
  await here.keyboard.type('Ok') // Playwright has no Russian keys: such letters come without one
  await expect(field(here)).toHaveValue('Ok')

  // What he takes back in a search ends there.
  const search = here.getByRole('searchbox', { name: /Поиск чатов/ })
  await search.click()
  await here.keyboard.type('dgv')
  for (const _letter of 'dgv!') await here.keyboard.press('Control+z')
  await expect(search).toHaveValue('')
  await expect(search).toBeFocused()
  await expect(field(here)).toHaveValue('Ok')

  // He has looked something up, and writes on.
  await here.keyboard.type('dgv')
  await here.keyboard.press('Escape')
  await expect(search).toHaveValue('')
  await expect(field(here)).toBeFocused() // a frame later: no hand is as quick as the next line
  await here.keyboard.type('!')
  await expect(field(here)).toHaveValue('Ok!')
  await here.keyboard.press('Backspace')

  // Whoever presses another chat beside the settings means the next words for that one.
  const [, height] = await middleOf(here.getByRole('button', { name: 'Избранное' }))
  await press('Настройки шифрования')
  await expect(here.getByRole('dialog')).toBeVisible()
  await here.mouse.click(40, height)
  await expect(here.getByRole('region', { name: 'Избранное' })).toBeVisible()
  await expect(field(here)).toBeFocused()

  // A draft that one comes back to is written on at its end.
  await here.getByRole('button', { name: boris.name }).click()
  await expect(field(here)).toBeFocused()
  await here.keyboard.type(' – дальше')
  await expect(field(here)).toHaveValue('Ok – дальше')

  // A double click marks a word and begins an answer. Who wanted the word still sees it marked, copies it by keys or by
  // the menu, and takes the answer back.
  const text = chat.getByRole('log').getByText('Нажму в пустоту', { exact: true })
  const copyByMenu = async () => {
    await text.click({ button: 'right' })
    await here.getByRole('menuitem', { name: 'Копировать', exact: true }).click()
  }
  for (const copy of [() => here.keyboard.press('Control+c'), copyByMenu]) {
    await field(here).fill('')
    const { x, y } = (await text.boundingBox())!
    await clickTwice(here, [x + 10, y + 9])
    await expect(chat.getByText('Ответ себе')).toBeVisible()
    await expect(field(here)).toBeFocused()
    expect(await here.evaluate(() => [...CSS.highlights.values()].flatMap((marks) => [...marks].map(String)))).toEqual([
      'Нажму',
    ])
    await copy()
    await expect(field(here)).toBeFocused()
    await here.keyboard.press('Control+v')
    await expect(field(here)).toHaveValue('Нажму')
    await here.keyboard.press('Escape')
    await expect(chat.getByText('Ответ себе')).toBeHidden()
  }
})

test('nobody is asked about devices while he writes on, but in a pause, and in the chat that it is about', async ({
  people,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const page = await anna.opens()
  await signIn(page, anna)
  await signIn(await boris.opens(), boris)
  const question = page.getByRole('dialog', { name: 'Подтвердите устройства собеседника' })
  await page.getByRole('button', { name: boris.name }).click()
  await expect(field(page)).toBeFocused()
  await page.keyboard.type('Привет')
  await page.keyboard.press('Enter')
  await page.keyboard.type('как дела? Я вот уже', { delay: 120 })
  await expect(field(page)).toHaveValue('как дела? Я вот уже')
  await expect(question).toBeHidden()

  await page.getByRole('button', { name: 'Избранное' }).click()
  await expect(field(page)).toHaveValue('')
  await field(page).fill('Молоко')
  await page.keyboard.press('Enter')
  await expect(page.getByRole('log').getByText('Молоко')).toBeVisible()
  await expect(question).toBeHidden()
  await page.getByRole('button', { name: boris.name }).click()
  await field(page).fill('')
  await expect(question).toBeVisible()

  // Just then he presses another chat: that one opens, and what he types is for there.
  const { x, y } = (await page.getByRole('button', { name: 'Избранное', includeHidden: true }).boundingBox())!
  await page.mouse.click(x + 60, y + 20)
  await expect(question).toBeHidden()
  await expect(page.getByRole('log').getByText('Молоко')).toBeVisible()
  await page.keyboard.type('Сыр')
  await expect(field(page)).toHaveValue('Сыр')

  await page.getByRole('button', { name: boris.name }).click()
  await page.keyboard.type('Ты где?')
  await page.keyboard.press('Enter')
  await expect(question).toBeVisible()
  await page.keyboard.type('и ещё хлеб') // the pause was over
  await page.keyboard.press('Space')
  await expect(field(page)).toHaveValue('и ещё хлеб ')
  await page.keyboard.press('Tab')
  await expect(question.locator(':focus')).toHaveCount(1)
  await confirmDevices(page)
  await expect(field(page)).toBeFocused()
})

test('whoever enters a group by its name and types on at once answers no question by it', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  const name = `dacha-${anna.name}`
  await enterGroup(there, name)
  await typeGroupName(here, name)
  await here.keyboard.type('hello ') // perhaps before the question is there
  const question = here.getByRole('dialog', { name: 'Подтверждение' })
  await expect(question).toBeVisible()
  await here.keyboard.type('to all')
  await here.keyboard.press('Enter')
  await expect(question).toBeVisible()
  await question.getByRole('button', { name: 'Войти' }).click()
  await expect(here.getByRole('region', { name, includeHidden: true })).toBeVisible()
})

test('on a phone a list stays one text, and what is written in a tunnel waits without a question', async ({
  people,
  tunnel,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const [phone, there] = await Promise.all([anna.opens({ ...devices['Pixel 7'], ...tunnel.way }), boris.opens()])
  await Promise.all([signInWithKeys(phone, anna), signInWithKeys(there, boris)])
  const send = () => tap(phone, phone.getByRole('button', { name: 'Отправить', exact: true }))
  await tap(phone, phone.getByRole('button', { name: boris.name }).first())
  await tap(phone, field(phone))
  for (const line of ['Хлеб', 'Молоко']) {
    await phone.keyboard.type(line)
    await phone.keyboard.press('Enter')
  }
  await expect(field(phone)).toHaveValue('Хлеб\nМолоко\n')
  await send()
  await confirmDevices(phone)
  await there.getByRole('button', { name: anna.name }).click()
  await expect(there.getByRole('log').getByText(/^Хлеб\s+Молоко$/)).toBeVisible()

  await Promise.all([caughtUp(phone), phone.reload()]) // it doesn't know any more which devices he has
  await tap(phone, phone.getByRole('button', { name: boris.name }).first())
  const silence = () => phone.waitForEvent('console', (line) => line.text().includes('fetch device list timeout'))
  tunnel.enter()
  await field(phone).fill('Еду в метро')
  await send()
  for (const _try of [1, 2]) await silence()
  await expect(phone.getByRole('dialog')).toBeHidden()
  tunnel.leave()
  await expect(there.getByRole('log').getByText('Еду в метро')).toBeVisible({ timeout: 60_000 })
})

test('a call that comes up as one writes takes no letters, and answers to a press or to Tab', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signInWithKeys(here, anna), signInWithKeys(there, boris)])
  await here.getByRole('button', { name: boris.name }).click()
  await there.getByRole('button', { name: anna.name }).click()
  const rings = here.getByRole('dialog', { name: /Входящий/ })
  await field(here).click()
  await there.getByRole('button', { name: 'Позвонить' }).click()
  const words: string[] = []
  for (let count = 0; count < 400 && !(await rings.isVisible()); count++) {
    await here.keyboard.type('да ', { delay: 40 })
    words.push('да ')
  }
  await expect(rings).toBeVisible()
  await here.keyboard.type('и хлеб')
  await expect(field(here)).toHaveValue(`${words.join('')}и хлеб`)
  await clickTwice(here, here.getByRole('button', { name: 'Отправить' }))
  await expect(field(here)).toHaveValue('')
  await here.keyboard.type('и соль')
  await here.keyboard.press('Tab')
  await expect(rings.locator(':focus')).toHaveCount(1)
  await rings.getByRole('button', { name: 'Отклонить' }).click()
  await expect(rings).toBeHidden()
  await expect(field(here)).toBeFocused()
})

test('whoever presses another chat while it rings writes there, and Tab leads to the call', async ({ people }) => {
  const [anna, boris, clara] = await people('anna', 'boris', 'clara')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signInWithKeys(here, anna), signInWithKeys(there, boris)])
  await here.getByRole('button', { name: boris.name }).click()
  await there.getByRole('button', { name: anna.name }).click()
  await field(here).click()
  await there.getByRole('button', { name: 'Позвонить' }).click()
  const rings = here.getByRole('dialog', { name: /Входящий/ })
  await expect(rings).toBeVisible()
  await here.keyboard.type('хлеб')
  await here.waitForTimeout(700) // until then a press goes through the call
  await here.mouse.click(...(await middleOf(here.getByRole('button', { name: clara.name }))))
  await expect(field(here)).toHaveValue('')
  await expect(field(here)).toBeFocused()
  await here.keyboard.type('опять он')
  await expect(field(here)).toHaveValue('опять он')
  await here.keyboard.press('Tab')
  await expect(rings.locator(':focus')).toHaveCount(1)
  await rings.getByRole('button', { name: 'Отклонить' }).click()
  await expect(rings).toBeHidden()
  await here.getByRole('button', { name: boris.name }).click()
  await expect(field(here)).toHaveValue('хлеб')
})

test('by the keyboard: what closes a thing neither sends the draft behind it nor calls again', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signInWithKeys(here, anna), signInWithKeys(there, boris)])
  await here.getByRole('button', { name: boris.name }).click()
  await field(here).fill('недописано')
  await here.getByRole('button', { name: 'Избранное' }).click()
  await here.getByRole('searchbox', { name: /Поиск чатов/ }).fill('борис')
  const search = here.getByRole('searchbox', { name: /Поиск чатов/ })
  await expect(here.getByRole('button', { name: boris.name }).first()).toBeVisible()
  await search.focus()
  const enter = async (times: number) => {
    const keys = await here.context().newCDPSession(here)
    const began = Date.now()
    for (let n = 0; n < times; n++) {
      const timestamp = (began + n * 150) / 1000 // however busy the machine is
      const key = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 13, text: '\r', timestamp }
      await keys.send('Input.dispatchKeyEvent', { type: 'keyDown', ...key })
      await keys.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key })
      await here.waitForTimeout(150)
    }
  }
  await enter(2)
  await expect(field(here)).toHaveValue('недописано')
  await expect(field(here)).toBeFocused()

  // He refuses, and she puts the last words of the call away.
  await here.getByRole('button', { name: 'Позвонить' }).press('Enter')
  const rings = there.getByRole('dialog', { name: /Входящий/ })
  await rings.getByRole('button', { name: 'Отклонить' }).click()
  const call = here.getByRole('dialog', { name: /звонок/i })
  await expect(call).toContainText(/заверш|окончен|отклон/i)
  await enter(1)
  await here.keyboard.type('!')
  await expect(call).toBeHidden()
  await here.waitForTimeout(1000)
  await expect(call).toBeHidden()
  await expect(field(here)).toHaveValue('недописано!')

  // Once they have gone by themselves, the next Enter is for the text.
  await here.getByRole('button', { name: 'Позвонить' }).press('Enter')
  await rings.getByRole('button', { name: 'Отклонить' }).click()
  await expect(field(here)).toBeFocused()
  await enter(1)
  await expect(field(here)).toHaveValue('')
  await expect(call).toBeHidden()
})
