import type { Page } from '@playwright/test'
import { confirmDevices } from './support/devices'
import { expect, test } from './support/journey'
import { signIn } from './support/signIn'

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

  // He marked words elsewhere, and writes on.
  await chat.getByText('Начало', { exact: true }).dblclick()
  await here.getByRole('button', { name: 'Отменить' }).click()
  await here.evaluate(() => (document.activeElement as HTMLElement).blur())
  await here.keyboard.type('Дальше')
  await expect(field(here)).toHaveValue('Дальше')

  // A draft that one comes back to is written on at its end.
  await here.getByRole('button', { name: 'Избранное' }).click()
  await here.getByRole('button', { name: boris.name }).click()
  await expect(field(here)).toBeFocused()
  await here.keyboard.type(' – больше')
  await expect(field(here)).toHaveValue('Дальше – больше')
})
