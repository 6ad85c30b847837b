import { createCabin, endAccess, openSection, removeCabin, rowOf, says } from './support/cabinScreens'
import { expect, test } from './support/journey'
import { signInWithKeys } from './support/signIn'

test('an invitation in a chat leads into its cabin, until it is gone', async ({ people }) => {
  test.setTimeout(300_000)
  const [anna, boris] = await people('anna', 'boris')
  const [her, his] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signInWithKeys(her, anna), signInWithKeys(his, boris)])
  await openSection(her)
  await createCabin(her, 'Sonata-7', [boris])

  await says(his, 'Приглашение в каюту «Sonata-7». Войти можно из личного чата.')
  await his.getByRole('button', { name: anna.name }).click()
  await says(his, 'Тре! Жду тебя в каюте «Sonata-7»')
  const enter = his.getByRole('button', { name: 'Войти в каюту' })
  await enter.click()
  await his.getByRole('button', { name: 'Разрешить всем' }).click()
  await says(his, '2 / 10 в голосе')

  // What the journal holds can be shown to anybody.
  await his.getByRole('button', { name: 'Ещё о каюте' }).click()
  await his.getByRole('button', { name: 'Журнал каюты' }).click()
  const journal = his.getByRole('dialog', { name: 'Журнал каюты' })
  await journal.getByText('Соединения 1').click()
  await journal.getByText(/Голос · участник 1/).click()
  await expect(journal.getByText('DTLS-SRTP подключён')).toBeVisible()
  await expect(journal.getByText(/\d кбит\/с \/ /).first()).toBeVisible()
  const report = await his.evaluate(() => localStorage.getItem('tremzor.cabin-diagnostics.v1'))
  expect(report).toContain('VOICE_ON')
  for (const secret of ['@', boris.name, anna.name, 'Sonata']) expect(report).not.toContain(secret)
  await journal.getByRole('button', { name: 'Закрыть журнал каюты' }).click()

  // The old invitation opens nothing any more.
  await rowOf(her, 'Sonata-7').click()
  await endAccess(her, boris)
  await says(his, 'Вас убрали из каюты «Sonata-7»')
  await her.getByRole('button', { name: 'Готово' }).click()
  await his.getByRole('button', { name: 'Чаты', exact: true }).click()
  await his.getByRole('button', { name: anna.name }).click()
  await enter.click()
  await expect(his.getByText(/вас не звали$/)).toBeVisible()
  await expect(his.getByRole('toolbar', { name: 'Каюта' })).toBeHidden()

  await her.getByRole('button', { name: /^К списку/ }).click()
  await removeCabin(her, 'Sonata-7')
  await enter.click()
  await says(his, 'Этой каюты больше нет.')
})
