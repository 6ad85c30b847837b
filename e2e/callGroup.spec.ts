import type { Page } from '@playwright/test'
import { card, chatWith, heard } from './support/callPage'
import { enterGroup } from './support/groups'
import { giveEars } from './support/hearing'
import { expect, type Someone, test } from './support/journey'
import { caughtUp, signInWithKeys } from './support/signIn'

const size = { viewport: { width: 1280, height: 800 } }
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()

test('a group talks: people find the way in, shrink the call, and are heard again after a reload', async ({
  people,
  space,
}) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const name = `Поход ${anna.name}`
  const [here, there] = (await Promise.all(
    [anna, boris].map(async (person: Someone) => {
      const page = await person.opens(size)
      await signInWithKeys(page, person)
      await giveEars(page)
      return page
    }),
  )) as [Page, Page]
  for (const page of [here, there]) await enterGroup(page, name)
  for (const page of [here, there]) await press(page, 'Разрешить всем')

  await press(here, 'Войти в звонок')
  await expect(card(here)).toContainText('Пока вы одни – заходите, кто хочет')
  const invitation = there.getByText('Начался групповой звонок. Нажмите «Войти в звонок» в шапке этого чата.', {
    exact: true,
  })
  await expect(invitation).toBeVisible()
  await press(here, 'Позвать')
  await expect(here.getByText('В чат группы ушло: начался групповой звонок')).toBeVisible()
  await press(there, 'Войти в звонок')
  for (const page of [here, there]) {
    await expect(card(page)).toContainText('Участников: 2 / 10')
    await expect.poll(() => heard(page), { timeout: 30_000 }).toBeGreaterThan(0.03)
  }
  await expect(invitation).toHaveCount(1) // it still stood there

  // The same nick comes back with another voice.
  await there.clock.install()
  await there.reload()
  await giveEars(there)
  await there.getByRole('button', { name }).first().click()
  await press(there, 'Войти в звонок')
  for (const page of [here, there]) await expect.poll(() => heard(page), { timeout: 60_000 }).toBeGreaterThan(0.03)

  const row = card(here).getByRole('listitem').filter({ hasText: boris.name })
  await press(there, 'Выключить микрофон')
  await expect(row).toContainText('Микрофон выкл')
  await press(there, 'Включить микрофон')
  await expect(row).toContainText('На линии')

  await press(here, 'В чат (звонок продолжается)')
  await expect(here.locator('html')).toHaveAttribute('data-call-pip', '1')
  await expect(here.getByText('Звонок группы · 2')).toBeVisible()
  await expect(here.getByRole('button', { name: 'Войти в звонок', exact: true })).toBeHidden()
  await press(here, 'Выйти из звонка')
  await expect(here.locator('html')).not.toHaveAttribute('data-call-pip')
  await expect(here.getByRole('button', { name: 'Войти в звонок', exact: true })).toBeVisible()
  await expect(card(there)).toContainText('Пока вы одни')
  await press(there, 'Позвать') // he waits for her

  // Whoever gives up on a broken line, and leaves the chat, isn't heard once it is back.
  await here.context().setOffline(true)
  await space.control('cut', anna.jid)
  await expect(here.getByText(/Переподключение|Нет связи/).first()).toBeVisible({ timeout: 45_000 })
  await press(here, 'Войти в звонок')
  await expect(here.getByText('Нет связи. Войдём в звонок, если она вернётся')).toBeVisible()
  await expect(here.getByRole('button', { name: 'Входим в звонок. Отменить' })).toBeVisible()
  await here.getByRole('button', { name: boris.name }).first().click()
  await Promise.all([caughtUp(here), here.context().setOffline(false)])
  await here.getByRole('button', { name }).first().click()
  await expect(here.getByRole('button', { name: 'Войти в звонок', exact: true })).toBeVisible()
  await expect(card(there)).toContainText('Пока вы одни')

  // Nor is whoever lays his phone down when the others have gone.
  await press(here, 'Войти в звонок')
  await expect(card(there)).toContainText('Участников: 2 / 10')
  await press(here, 'Выйти из звонка')
  await expect(card(there)).toContainText('Пока вы одни')
  await there.clock.fastForward(60_000)
  await expect(there.getByText('Все вышли – звонок группы завершён')).toBeVisible()
  await expect(card(there)).toBeHidden()
})

test('a call over a dialog, one to somebody who talks, and a third person with whom the talk goes on in a cabin', async ({
  people,
}) => {
  test.slow()
  const [anna, boris, clara] = await people('anna', 'boris', 'clara')
  const [here, there, third] = (await Promise.all([anna, boris, clara].map((person) => person.opens(size)))) as [
    Page,
    Page,
    Page,
  ]
  await Promise.all([chatWith(here, anna, boris), chatWith(there, boris, anna), chatWith(third, clara, boris)])

  await press(there, 'Меню: новый разговор, группа, архив')
  await there.getByRole('menuitem', { name: 'Создать канал или чат' }).click()
  const field = there.getByPlaceholder('Название группы')
  await field.fill('Поход')
  await press(here, 'Позвонить')
  await expect(card(there)).toContainText('Входящий звонок')
  await there.keyboard.type(' в лес')
  await expect(card(there)).toContainText('Входящий звонок')
  await press(there, 'Отклонить')
  await expect(card(there)).toBeHidden()
  await expect(field).toHaveValue('Поход в лес')
  await expect(field).toBeFocused()
  await there.keyboard.press('Escape')

  await expect(card(here)).toBeHidden()
  await press(here, 'Позвонить')
  await press(there, 'Ответить')
  for (const page of [here, there]) await expect(card(page)).toContainText('На линии', { timeout: 45_000 })
  await press(third, 'Позвонить')
  await expect(card(third).getByText('Собеседник сейчас в другом звонке', { exact: true })).toBeVisible()
  await expect(card(third).getByRole('region', { name: 'Отчёт о звонке' })).toBeHidden()
  await press(third, 'Закрыть')
  await expect(third.getByRole('button', { name: 'Позвонить' })).toBeEnabled()

  await press(here, 'Добавить участника')
  await card(here).getByRole('button', { name: clara.name }).click()
  await expect(card(here)).toContainText('Каюта готова.')
  for (const page of [there, third]) await expect(page.getByText('Жду тебя в каюте «Разговор»').first()).toBeVisible()
  // One follows while he still talks, and needs no other press when the call is over.
  await there.getByRole('button', { name: /^В чат/ }).click()
  await press(there, 'Войти в каюту')
  await press(there, 'Разрешить всем')
  await press(here, 'Выключить микрофон')
  await press(here, 'Продолжить в каюте')
  for (const page of [here, there]) await expect(page.getByText('2 / 10 в голосе')).toBeVisible({ timeout: 45_000 })
  const controls = here.getByRole('toolbar', { name: 'Управление каютой' })
  await expect(controls.getByRole('button', { name: 'Микрофон', exact: true })).toHaveAttribute('aria-pressed', 'false') // as in the call
  await expect.poll(() => heard(here), { timeout: 30_000 }).toBeGreaterThan(0.03)
})
