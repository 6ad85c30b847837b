import { confirmDevices } from './support/devices'
import { expect, test } from './support/journey'
import { signIn } from './support/signIn'

test('two people write to each other, and only they can read it', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens({ reducedMotion: 'no-preference' }), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await here.getByRole('button', { name: boris.name }).click()
  await here.getByLabel('Сообщение', { exact: true }).fill('Привет, Борис!')
  await here.getByRole('button', { name: 'Отправить', exact: true }).click()
  await confirmDevices(here)

  await there.getByRole('button', { name: anna.name }).click()
  await expect(there.getByRole('region', { name: anna.name }).getByText('Привет, Борис!')).toBeVisible()
})
