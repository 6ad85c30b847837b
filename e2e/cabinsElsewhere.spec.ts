import { createCabin, openSection, rowOf } from './support/cabinScreens'
import { expect, test } from './support/journey'
import { signInWithKeys, untilRemembered } from './support/signIn'

test.use({ cabins: false })

test('a server that knows nothing of cabins has them all the same', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  await signInWithKeys(page, anna)
  await openSection(page)
  await createCabin(page, 'Мастерская')
  const microphone = page.getByRole('button', { name: 'Микрофон', exact: true })
  await expect(microphone).toHaveAttribute('aria-pressed', 'true')
  await untilRemembered(page)
  await page.reload()
  await openSection(page)
  await expect(rowOf(page, 'Мастерская')).toBeVisible()
  await expect(page.getByText('Список обновлён не полностью')).toBeHidden()
})
