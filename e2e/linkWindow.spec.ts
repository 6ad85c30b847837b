import type { Page } from '@playwright/test'
import { useRelaysOnly } from './support/callConditions'
import { chatWith } from './support/callPage'
import { confirmDevices } from './support/devices'
import { expect, test } from './support/journey'
import { message } from './support/messages'
import { signIn } from './support/signIn'

test.use({ actionTimeout: 20_000 })

const size = { viewport: { width: 1280, height: 800 } }
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
const desktop = (page: Page) => page.evaluate(() => window.madeUpComputer)
const copy = (page: Page, text: string) =>
  page.evaluate((given) => window.tremzorchat!.clipboardWriteText!(given), text)
const copied = (page: Page) => page.evaluate(() => window.tremzorchat!.clipboardReadText!())

type Side = readonly [page: Page, who: { name: string }]

/** The second one's computer shows the code, the first one's takes it. */
async function pair([here, anna]: Side, [there, boris]: Side): Promise<void> {
  await press(there, `Связать устройства – ${anna.name}`)
  await there.getByLabel('Номер устройства контакта').fill(await here.locator('.link-number').innerText())
  await press(there, 'Создать код')
  const code = await there.getByLabel('Код для контакта').inputValue()
  await press(here, `Связать устройства – ${boris.name}`)
  await here.getByLabel('Код, полученный от контакта').fill(code)
  await press(here, 'Принять код')
}

test('one computer controls another from a window of its own, over a line that breaks', async ({ people, space }) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const [{ page: here }, { page: there, shell }] = [await anna.opensDesktop(size), await boris.opensDesktop(size)]
  for (const [page, person] of [
    [here, anna],
    [there, boris],
  ] as const) {
    await useRelaysOnly(page)
    await signIn(page, person)
    await press(page, 'Линк')
  }

  await pair([here, anna], [there, boris])
  await expect(there.getByText(/^Связано · /)).toBeVisible() // who shows the code sees that it was taken
  await press(here, 'Запросить доступ')
  const opening = here.waitForEvent('popup')
  await copy(there, 'пароль')
  await press(there, 'Разрешить с управлением')
  const own = await opening
  await expect(own).toHaveTitle(`Link – ${boris.name}`)
  const black = (page: Page) => page.evaluate(() => getComputedStyle(document.body).getPropertyValue('--black'))
  expect(await black(own)).toBe(await black(here))
  const picture = own.getByRole('application')
  await expect(own.getByText('Сеанс идёт')).toBeVisible()
  await expect(there.getByRole('button', { name: 'Запретить управление' })).toBeVisible()
  await picture.click({ position: { x: 640, y: 300 } })
  await own.keyboard.down('Alt')
  await expect.poll(() => desktop(there)).toMatchObject({ pressed: ['Alt'] })

  await space.relay!.stop()
  await expect(own.getByText('Связь оборвалась – восстанавливаем')).toBeVisible({ timeout: 40_000 })
  await expect.poll(() => desktop(there), { timeout: 40_000 }).toMatchObject({ pressed: [] })
  await space.relay!.start()
  await expect(own.getByText('Сеанс идёт')).toBeVisible({ timeout: 30_000 })
  await own.keyboard.up('Alt')
  await expect(async () => {
    await own.keyboard.down('Shift') // what comes with the connection itself counts as late
    expect(await desktop(there)).toMatchObject({ pressed: ['Shift'] })
  }).toPass()

  await copy(there, 'общее')
  await expect.poll(() => copied(here)).toBe('общее')
  await own.close()
  await expect(there.getByRole('button', { name: 'Остановить' })).toBeHidden()
  await expect(there.getByText('Мой номер')).toBeVisible()
  await expect.poll(() => desktop(there)).toMatchObject({ captures: 0 })
  expect(shell.calls.findLast(({ member }) => member === 'linkArm')!.args[0]).toBe(false)
})

test('whoever is called while he helps writes to the caller, and not at the other computer', async ({ people }) => {
  test.slow()
  const [anna, boris, clara] = await people('anna', 'boris', 'clara')
  const [here, { page: there }, third] = [
    await anna.opens(size),
    await boris.opensDesktop(size),
    await clara.opens(size),
  ]
  await Promise.all([chatWith(here, anna, clara), chatWith(third, clara, anna), signIn(there, boris)])
  for (const page of [here, there]) await press(page, 'Линк')
  await pair([here, anna], [there, boris])
  await press(here, 'Запросить доступ')
  await press(there, 'Разрешить с управлением')
  await expect(there.getByRole('button', { name: 'Запретить управление' })).toBeVisible()
  await here.getByRole('application').click()
  await press(here, 'Клавиши')
  const keys = here.getByPlaceholder('Введите текст для компьютера…')
  await expect(keys).toBeFocused()
  await here.keyboard.type('раз')
  const typed = () => desktop(there).then(({ text }) => text)
  await expect.poll(typed).toBe('раз')

  await press(third, 'Позвонить')
  await press(here, 'Ответить')
  await press(here, 'В чат – звонок продолжается')
  await expect(here.getByRole('button', { name: 'Вернуться', exact: true })).toBeVisible()
  await here.keyboard.type('Подожди')
  await here.keyboard.press('Enter')
  await expect(message(here, 'Подожди')).toBeVisible()
  await confirmDevices(here) // else the question waits until the session ends
  expect(await typed()).toBe('раз')
  await press(here, 'Вернуться')
  await press(here, 'Клавиши')
  await expect(keys).toBeFocused()

  const stopped = press(there, 'Остановить')
  while (await keys.isVisible()) await here.keyboard.press('ArrowLeft')
  await Promise.all(Array.from('parol', (letter) => here.keyboard.press(letter))) // without a pause, however busy the machine is
  await stopped
  const field = here.getByLabel('Сообщение', { exact: true })
  await expect(field).toBeFocused()
  await expect(field).toHaveValue('')
})
