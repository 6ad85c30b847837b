import { chooseBackup, saveBackup } from './support/backup'
import { card, chatWith, heard } from './support/callPage'
import { confirmDevices } from './support/devices'
import { expect, test } from './support/journey'
import { enterAccount } from './support/signIn'

const PHONE = { viewport: { width: 390, height: 844 } }

test('a friend with a new phone: both read why nothing rings, and after one look at the fingerprint it does', async ({
  people,
}) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const [here, old] = await Promise.all([anna.opens(PHONE), boris.opens()])
  await Promise.all([chatWith(here, anna, boris), chatWith(old, boris, anna)])
  const call = () => here.getByRole('button', { name: 'Позвонить' }).click()
  await call()
  await card(old).getByRole('button', { name: 'Отклонить' }).click()
  await expect(card(here)).toBeHidden()
  await old.context().close()

  const phone = await boris.opens(PHONE)
  await chatWith(phone, boris, anna)
  await here.getByRole('button', { name: 'Назад к списку' }).click()
  await phone.getByRole('button', { name: 'Позвонить' }).click()
  await here.locator('.chat-row').getByLabel('непрочитанных: 1').click()
  await expect(here.locator('.msg', { hasText: 'Вам звонили с нового устройства' })).toBeVisible()
  await expect(card(phone)).toContainText('Пока не звонит')
  await card(phone).getByRole('button', { name: 'Положить трубку' }).click()
  await expect(card(phone)).toBeHidden()

  await call()
  await expect(card(here)).toContainText('Не все устройства собеседника зазвонят')
  await expect(phone.locator('.msg', { hasText: 'Это устройство зазвонит, когда собеседник сверит' })).toBeVisible()
  await card(here).getByRole('button', { name: 'Сверить отпечаток' }).click()
  const devices = here.getByRole('dialog', { name: 'Устройства OMEMO' })
  await devices.getByRole('listitem').filter({ hasText: 'Не доверено' }).getByText('Подтвердить отпечаток').click()
  await here.getByRole('button', { name: 'Доверять устройству' }).click()
  await card(phone).getByRole('button', { name: 'Ответить', exact: true }).click()
  await expect.poll(() => heard(phone)).toBeGreaterThan(0.03)
  // The dialog still lies over the chat, but not over the call.
  await expect(devices).toBeVisible()
  await here.getByRole('button', { name: 'Положить трубку' }).last().click()
  await expect(card(phone)).toBeHidden()

  // The other way round: the called one compares it while the caller still waits.
  await devices.getByRole('button', { name: 'Готово' }).click()
  const compare = here.getByRole('log').getByRole('button', { name: 'Сверить отпечаток' })
  await expect(compare).toHaveCount(0)
  const tablet = await boris.opens()
  await chatWith(tablet, boris, anna)
  await tablet.getByRole('button', { name: 'Позвонить' }).click()
  await compare.click()
  await devices.getByRole('listitem').filter({ hasText: 'Не доверено' }).getByText('Подтвердить отпечаток').click()
  await here.getByRole('button', { name: 'Доверять устройству' }).click()
  await expect(card(here).getByRole('button', { name: 'Ответить', exact: true })).toBeVisible()
})

test('whoever has restored his keys hears a friend who has only called since', async ({ people }) => {
  test.slow() // three browsers
  const [anna, boris] = await people('anna', 'boris')
  const [old, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([chatWith(old, anna, boris), chatWith(there, boris, anna)])
  for (const [from, to] of [
    [old, there],
    [there, old],
  ] as const) {
    await from.getByLabel('Сообщение', { exact: true }).fill('Привет')
    await from.getByRole('button', { name: 'Отправить', exact: true }).click()
    await confirmDevices(from)
    await expect(to.locator('.msg', { hasText: 'Привет' }).last()).toBeVisible()
  }
  await old.getByRole('button', { name: 'Настройки шифрования' }).click()
  const file = await saveBackup(old)
  await old.getByRole('button', { name: 'Закрыть', exact: true }).last().click()
  for (const [from, to] of [
    [there, old],
    [old, there],
    [there, old],
  ] as const) {
    await from.getByRole('button', { name: 'Позвонить' }).click()
    await card(to).getByRole('button', { name: 'Отклонить' }).click()
    await expect(card(from)).toBeHidden()
  }
  await old.context().close()

  const phone = await anna.opens(PHONE)
  await enterAccount(phone, anna)
  await phone.getByRole('button', { name: 'Восстановить из файла' }).click()
  await chooseBackup(phone, file)
  await expect(phone.getByText('Ключ восстановлен')).toBeVisible()
  await there.getByRole('button', { name: 'Позвонить' }).click()
  await card(phone).getByRole('button', { name: 'Ответить', exact: true }).click()
  await expect.poll(() => heard(there)).toBeGreaterThan(0)
})
