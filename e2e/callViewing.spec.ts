import type { Page } from '@playwright/test'
import { card, chatWith, heard, moves } from './support/callPage'
import { expect, test } from './support/journey'

const size = { viewport: { width: 1280, height: 800 } }
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()

test('a screen is shown with its sound, watched in a window of its own, and outlives a choice that fails', async ({
  people,
}) => {
  test.slow() // three pages that decode films
  const [anna, boris] = await people('anna', 'boris')
  const { page: there, shell } = await anna.opensDesktop(size)
  const here = await boris.opens(size)
  await Promise.all([chatWith(there, anna, boris), chatWith(here, boris, anna)])
  await press(there, 'Позвонить')
  await press(here, 'Ответить')
  await expect(card(there)).toContainText('На линии')

  // Whoever closes the window believes that he has hung up.
  await there.getByRole('button', { name: 'В трей' }).last().click()
  const notices = () => shell.calls.filter(({ member }) => member === 'notifyShow').map(({ args }) => args[0])
  await expect.poll(notices).toContainEqual(expect.objectContaining({ title: 'Разговор продолжается: вас слышно' }))
  await there.mouse.click(300, 300) // brings it back

  // The microphone is off: what Boris hears is the computer.
  await press(there, 'Выключить микрофон')
  await press(there, 'Показать экран')
  const picker = there.getByRole('dialog', { name: 'Демонстрация экрана' })
  await expect(picker).toContainText('1080p · 30 к/с')
  await picker.getByRole('button', { name: 'Монитор 1' }).click()
  await press(there, 'Начать трансляцию')
  await expect.poll(() => moves(here)).toBe(true)
  await expect.poll(() => heard(here)).toBeGreaterThan(0.05)

  shell.answers.set('prepareDisplayCapture', false)
  await press(there, 'Сменить экран')
  await picker.getByRole('button', { name: 'Монитор 2' }).click()
  await press(there, 'Начать трансляцию')
  await expect(there.locator('#toast-root')).toContainText('Источник или выбор звука недоступен')
  expect(await heard(here)).toBeGreaterThan(0.05)

  await here.locator('.call-picture').hover()
  const opening = here.waitForEvent('popup')
  await press(here, 'В отдельное окно')
  const own = await opening
  await expect(own).toHaveTitle('Видео звонка')
  await expect.poll(() => moves(own)).toBe(true)
  await expect(card(here)).toContainText('Видео в отдельном окне')
  await own.close()
  await expect(card(here)).not.toContainText('Видео в отдельном окне')
  await expect.poll(() => moves(here)).toBe(true)

  // Whoever goes to the chats leaves that window too, but hears on.
  await here.locator('.call-picture').hover()
  await press(here, 'В отдельное окно')
  await expect(card(here)).toContainText('Видео в отдельном окне')
  await press(here, 'В чат – звонок продолжается')
  await expect.poll(() => here.context().pages().length).toBe(1)
  expect(await heard(here)).toBeGreaterThan(0.05)
  await press(here, 'Развернуть звонок')
  await expect.poll(() => moves(here)).toBe(true)

  await here.locator('.call-picture').hover()
  await press(here, 'Статус изображения, звука и соединения')
  const status = here.getByRole('dialog', { name: 'Статус демонстрации' })
  await expect(status.locator('dt')).toHaveCount(33)
  await expect(status).toContainText(/Видео принято\d+\.\d кбит\/с/)
  await expect(status).toContainText('DTLS-SRTP; сигнализация OMEMO')
  await press(here, 'Закрыть статус')

  const filled = () => here.evaluate(() => document.fullscreenElement?.className)
  await here.locator('.call-picture').hover()
  await press(here, 'На весь экран без рамок')
  await expect.poll(filled).toContain('call-picture')
  await press(here, 'Выйти из полного экрана')

  // What opens over a card that fills the screen lies above it.
  await press(here, 'Функции звонка')
  await press(here, 'Развернуть звонок')
  await expect.poll(filled).toContain('call-card')
  await press(here, 'Вывод звука: Громкая связь')
  await here.getByRole('group', { name: 'Аудиовыход' }).getByRole('button', { name: 'Громкая связь' }).click()
  await expect(here.getByRole('dialog', { name: 'Куда выводить звук' })).toContainText('Сейчас: Громкая связь')
})
