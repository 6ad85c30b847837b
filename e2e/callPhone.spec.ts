import type { Page } from '@playwright/test'
import { inAndroidApp } from './support/androidApp'
import { createCabin, openSection, rowOf } from './support/cabinScreens'
import { card, chatWith, moves } from './support/callPage'
import { expect, test } from './support/journey'

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()

test('in the Android app a call leads its sound to the headset and shows the phone’s screen', async ({ people }) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const phone = await anna.opens({ viewport: { width: 390, height: 844 } })
  await inAndroidApp(phone)
  const there = await boris.opens({ viewport: { width: 1280, height: 800 } })
  await Promise.all([chatWith(phone, anna, boris), chatWith(there, boris, anna)])
  await press(phone, 'Позвонить')
  await press(there, 'Ответить')
  await expect(card(phone)).toContainText('На линии', { timeout: 45_000 })

  await press(phone, 'Вывод звука: Разговорный динамик')
  const outputs = phone.getByRole('dialog', { name: 'Куда выводить звук' })
  await outputs.getByRole('button', { name: 'Bluetooth-наушники' }).click()
  await expect(outputs).toContainText('Подключаем выбранный вывод…')
  await phone.evaluate(() => window.phone.leadsSoundTo('bt'))
  await expect(outputs).toContainText('Сейчас: Bluetooth-наушники')
  await expect(outputs).not.toContainText('Подключаем выбранный вывод…')
  await outputs.getByRole('button', { name: 'Громкая связь' }).click()
  await expect(outputs).toContainText(
    'Устройство не подтвердило переключение. Проверьте подключение наушников и доступ Bluetooth.',
    { timeout: 30_000 },
  )
  await press(phone, 'Закрыть настройки звука')

  await press(phone, 'Показать экран')
  await phone.getByRole('button', { name: 'Экран телефона' }).click()
  await press(phone, 'Начать трансляцию')
  await expect.poll(() => moves(there), { timeout: 45_000 }).toBe(true)
  await phone.evaluate(() => window.phone.endsCapture())
  await expect(phone.getByRole('button', { name: 'Показать экран' })).toBeEnabled()
  await expect(card(there)).toContainText('Звонок · На линии')
  expect(await phone.evaluate(() => window.phone.calls)).toContain('ScreenCapture.stop')

  // As a bar it leaves the buttons of a cabin within reach.
  await press(phone, 'В чат – звонок продолжается')
  await press(phone, 'Назад к списку')
  await openSection(phone)
  await createCabin(phone, 'Гостиная')
  await rowOf(phone, 'Гостиная').click()
  await press(phone, 'Чат каюты')
  await press(phone, 'Выйти из каюты')
  await expect(phone.locator('html')).toHaveAttribute('data-call-pip', '1')

  // The way back into a cabin doesn't lie beside the buttons of the next call.
  await press(phone, 'Положить трубку')
  await rowOf(phone, 'Гостиная').click()
  await expect(phone.getByRole('button', { name: 'Микрофон', exact: true })).toBeVisible()
  const wayBack = phone.getByRole('button', { name: 'Вернуться', exact: true })
  await press(there, 'Позвонить')
  await press(phone, 'Ответить')
  await press(phone, 'Положить трубку')
  await expect(wayBack).toBeVisible()
  await press(there, 'Позвонить')
  await expect(phone.getByRole('button', { name: 'Ответить', exact: true })).toBeVisible()
  await expect(wayBack).toBeHidden()
  await press(phone, 'Отклонить')
  await expect(wayBack).toBeVisible()
})
