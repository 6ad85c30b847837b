import { confirmDevices } from './support/devices'
import { expect, test } from './support/journey'
import { signIn } from './support/signIn'

/** The smallest picture. */
const dot = Buffer.from('R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7', 'base64')

test('stickers come from files, and go to the chat with one press', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await here.getByRole('button', { name: boris.name }).click()
  await there.getByRole('button', { name: anna.name }).click()

  const picker = here.getByRole('button', { name: 'Смайлы и стикеры' })
  const field = here.getByRole('textbox', { name: 'Сообщение', exact: true })
  await picker.click()
  await here.getByRole('button', { name: '🚀' }).click()
  await here.getByRole('button', { name: '✨' }).click()
  await here.keyboard.press('Escape')
  await expect(field).toHaveValue('🚀✨')
  await expect(field).toBeFocused()
  await here.keyboard.press('Enter')
  await confirmDevices(here)

  await picker.click()
  await here.getByRole('tab', { name: 'Стикеры' }).click()
  await here.getByRole('button', { name: 'Добавить пак' }).click()
  const choosing = here.waitForEvent('filechooser')
  await here.getByRole('button', { name: 'Файлы…' }).click()
  await (await choosing).setFiles({ name: 'точка.gif', mimeType: 'image/gif', buffer: dot })
  await here.getByRole('button', { name: 'точка.gif' }).click()
  await expect(there.getByRole('region', { name: anna.name }).locator('img[src^="blob:"]')).toBeVisible()
})
