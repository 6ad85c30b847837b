import type { Locator, Page } from '@playwright/test'
import { gatherInCabin, letIn, openCabin, showCabin } from './support/cabin'
import { expect, expectAllHear, heardBy, type Member, test } from './support/voiceRoom'

/** How somebody shows another one. */
const tile = ({ page }: Member, { nick }: Member): Locator =>
  page.getByRole('group', { name: 'Тремзоры разговора' }).getByRole('button', { name: nick })

/** The band below the cabin: the bar beside the sections has some of these buttons too. */
const control = ({ page }: Member, name: string): Locator =>
  page.getByRole('toolbar', { name: 'Управление каютой' }).getByRole('button', { name, exact: true })

async function choose(member: Member, other: Member, action: string): Promise<void> {
  await tile(member, other).click()
  await member.page.getByRole('menuitem', { name: action, exact: true }).click()
}

/** The page is covered by another tab, or seen again. */
const setSeen = (page: Page, seen: boolean) =>
  page.evaluate(
    (state) => {
      Object.defineProperty(document, 'visibilityState', { configurable: true, value: state })
      Object.defineProperty(document, 'hidden', { configurable: true, value: state === 'hidden' })
      document.dispatchEvent(new Event('visibilitychange'))
    },
    seen ? 'visible' : 'hidden',
  )

async function write({ page }: Member, text: string): Promise<void> {
  await page.getByPlaceholder('Сообщение в каюту…').fill(text)
  await page.keyboard.press('Enter')
}

test('one sees who speaks in a cabin, and who may not', async ({ people }) => {
  test.setTimeout(300_000)
  const { room, members } = await gatherInCabin(await people('anna', 'boris', 'vera'))
  const [anna, boris, vera] = members as [Member, Member, Member]
  for (const member of members) await openCabin(member, room)
  await expectAllHear(members)
  await showCabin(anna)
  await expect(anna.page.getByText('3 / 10 в голосе')).toBeVisible()
  await expect(tile(anna, boris)).toHaveAccessibleName(/говорит/)

  await choose(anna, boris, 'Заглушить у себя')
  await expect(tile(anna, boris)).toHaveAccessibleName(/^[^,]+, Заглушён у вас\./)
  await choose(anna, boris, 'Снова слышать')
  await expect(tile(anna, boris)).toHaveAccessibleName(/говорит/)

  await anna.page.getByRole('button', { name: 'Паспорт' }).click()
  await anna.page.getByText('Управление пространством').click()
  await anna.page.getByLabel('Мастер-пароль', { exact: true }).fill('master')
  await anna.page.keyboard.press('Enter')
  await expect(anna.page.getByText('Вы глава этого пространства')).toBeVisible()
  await showCabin(anna)
  await choose(anna, boris, 'Заглушить у всех')
  await showCabin(vera)
  for (const member of [anna, vera])
    await expect(tile(member, boris)).toHaveAccessibleName(/Микрофон ограничен главой пространства/)
  await expect.poll(() => heardBy(vera)).toEqual([anna.nick])
  await showCabin(boris)
  await control(boris, 'Микрофон').click()
  await expect(boris.page.getByText('Микрофон пока недоступен: проверьте модерацию каюты')).toBeVisible()
  await choose(anna, boris, 'Вернуть микрофон пользователя для всех')
  await expect(tile(vera, boris)).not.toHaveAccessibleName(/ограничен/)

  // Whoever only holds a key to talk is silent the rest of the time, also when he had muted himself before.
  await control(anna, 'Микрофон').click()
  const more = async (page: Page) => {
    await page.getByRole('button', { name: 'Ещё о каюте' }).click()
    await page.getByRole('button', { name: 'Подробнее' }).click()
  }
  await more(anna.page)
  await anna.page.getByRole('switch', { name: 'Рация (пробел / зажать)' }).check()
  await anna.page.getByRole('button', { name: 'Закрыть меню каюты' }).click()
  const radio = control(anna, 'Рация')
  await expect(radio).toHaveAttribute('aria-pressed', 'false')
  await anna.page.keyboard.down('Space') // the first words
  await expect(radio).toHaveAttribute('aria-pressed', 'true')
  await anna.page.keyboard.up('Space')
  for (const _press of ['off', 'on']) await control(anna, 'Звук каюты').click()
  // What was pressed last is not pressed by the space bar again.
  await anna.page.keyboard.down('Space')
  await expect(radio).toHaveAttribute('aria-pressed', 'true')
  await expect.poll(() => heardBy(boris)).toContain(anna.nick)
  await setSeen(anna.page, false)
  await expect(radio).toHaveAttribute('aria-pressed', 'false')
  await anna.page.keyboard.up('Space')
  await setSeen(anna.page, true)
  await control(anna, 'Чат каюты').click()
  const field = anna.page.getByPlaceholder('Сообщение в каюту…')
  await field.focus()
  await anna.page.keyboard.down('Space')
  await expect(field).toHaveValue(' ')
  await expect(radio).toHaveAttribute('aria-pressed', 'false')
  await anna.page.keyboard.up('Space')
  await anna.page.evaluate(() => {
    window.cabinSession.pttDown()
    window.cabinSession.setPtt(false) // in the middle of a word
  })
  await expect(control(anna, 'Микрофон')).toHaveAttribute('aria-pressed', 'false')
})

test('a cabin has its chat and its screens, on a phone too', async ({ people }) => {
  test.setTimeout(300_000)
  const [gleb, ...present] = await people('gleb', 'anna', 'boris', 'vera')
  const { room, members } = await gatherInCabin(present)
  const [anna, boris, vera] = members as [Member, Member, Member]
  await letIn(members, room, gleb) // he never signed in, and holds no text back
  for (const member of members) {
    await openCabin(member, room)
    await member.page.evaluate(() => window.cabinSession.leaveVoice()) // neither needs it
    await showCabin(member)
  }

  await control(boris, 'Чат каюты').click()
  for (const text of ['раз', 'два', 'три']) await write(boris, text)
  await control(anna, 'Чат каюты, непрочитанных: 3').click()
  await expect(anna.page.getByText('три', { exact: true })).toBeInViewport()
  await setSeen(anna.page, false)
  await write(boris, 'четыре')
  const pane = anna.page.getByRole('complementary', { name: 'Чат каюты' })
  await expect(pane.getByText('Непрочитанных в каюте: 1')).toBeAttached()
  await setSeen(anna.page, true)
  await expect(pane.getByText('Непрочитанных в каюте: 1')).not.toBeAttached()
  await pane.getByRole('button', { name: 'Скрыть чат каюты' }).click()
  await expect(control(anna, 'Чат каюты')).toBeFocused()

  for (const member of [boris, vera]) {
    await control(member, 'Экран').click()
    await member.page.getByRole('switch', { name: 'Звук устройства' }).uncheck() // a page can't tell it from its own
    await member.page.getByRole('button', { name: 'Начать трансляцию' }).click()
  }
  const screens = anna.page.getByRole('region', { name: 'Демонстрации в каюте' })
  const sound = screens.getByRole('button', { name: 'Включить звук демонстрации' })
  await expect(sound).toBeVisible({ timeout: 60_000 })
  await expect(screens.getByRole('button', { name: `Открыть экран ${vera.nick}` })).toHaveText('Демонстрация экрана')
  const watched = () => anna.page.evaluate(() => window.cabinScreenState().watchingNick)
  await setSeen(anna.page, false)
  await expect.poll(watched).toBeNull()
  await setSeen(anna.page, true)
  await expect.poll(watched, { timeout: 60_000 }).toBe(boris.nick)
  await sound.click()
  await setSeen(anna.page, false)
  await expect(screens.getByRole('button', { name: 'Выключить звук демонстрации' })).toBeVisible()
  await setSeen(anna.page, true)
  expect(await watched()).toBe(boris.nick)

  const older = await vera.person.connects()
  const muji = '<muji xmlns="urn:xmpp:jingle:muji:0"/>'
  older.send(
    `<presence xmlns="jabber:client" to="${room}/older"><x xmlns="http://jabber.org/protocol/muc"/>${muji}</presence>`,
  )
  await expect(anna.page.getByText('В голосе есть старая версия приложения.')).toBeVisible()
  older.close()

  await anna.page.setViewportSize({ width: 390, height: 844 })
  await expect.poll(() => anna.page.evaluate(() => document.documentElement.scrollWidth)).toBe(390)
  await control(anna, 'Чат каюты').click()
  await expect(anna.page.getByPlaceholder('Сообщение в каюту…')).toBeInViewport()
  await anna.page.goBack()
  await expect(pane).not.toBeAttached()
  await expect(tile(anna, boris)).toBeAttached()
  await anna.page.goBack()
  await expect(anna.page.getByText('вы здесь')).toBeVisible()
  await anna.page.goBack()
  await expect(anna.page.getByText('вы здесь')).not.toBeAttached()
})
