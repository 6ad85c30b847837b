import type { Page } from '@playwright/test'
import { confirmDevices } from './support/devices'
import { expect, test } from './support/journey'
import { choose, message } from './support/messages'
import { react } from './support/reactions'
import { keysReady, signIn, untilRemembered } from './support/signIn'

async function write(page: Page, text: string): Promise<void> {
  await page.getByLabel('Сообщение', { exact: true }).fill(text)
  await page.getByLabel('Сообщение', { exact: true }).press('Enter')
}

/** The line dies without a word: the program thinks that it stands. The returned function tells whether it is dead. */
async function mortalLine(page: Page): Promise<(isDead: boolean) => void> {
  let dead = false
  await page.routeWebSocket(/xmpp-websocket/, (line) => {
    const server = line.connectToServer()
    line.onMessage((text) => {
      if (!dead) server.send(text)
    })
    server.onMessage((text) => {
      if (!dead) line.send(text)
    })
  })
  return (isDead) => (dead = isDead)
}

test('a deletion, an edit and a heart on a line that died arrive after a restart', async ({ people }) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  const die = await mortalLine(here)
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await here.getByRole('button', { name: boris.name }).click()
  await there.getByRole('button', { name: anna.name }).click()
  await write(here, 'Код от двери 4711')
  await confirmDevices(here)
  await write(here, 'Встреча в пять')
  await expect(message(there, 'Встреча в пять')).toBeVisible()
  await write(there, 'Хорошо')
  await confirmDevices(there)
  await expect(message(here, 'Хорошо')).toBeVisible()
  await untilRemembered(here)

  die(true)
  await choose(here, 'Код от двери', 'Удалить у всех')
  await here.getByRole('button', { name: 'Удалить', exact: true }).click()
  await choose(here, 'Встреча в пять', 'Редактировать')
  const prompt = here.getByRole('dialog', { name: 'Изменить сообщение' })
  await prompt.getByRole('textbox').fill('Встреча в шесть')
  await prompt.getByRole('button', { name: 'Сохранить' }).click()
  await react(message(here, 'Хорошо'))
  await expect(message(here, 'Код от двери')).toContainText('Ещё не удалено у собеседника – удалим сами')
  await expect(message(here, 'Встреча в шесть')).toBeVisible()
  await expect(message(there, 'Код от двери')).toBeVisible()

  await here.reload()
  die(false)
  await expect(message(there, 'Сообщение удалено')).toBeVisible({ timeout: 30_000 })
  await expect(message(there, 'Встреча в шесть').getByTitle('Изменено')).toBeVisible()
  await expect(message(there, 'Хорошо')).toContainText('🪐 1')
  await here.getByRole('button', { name: boris.name }).click()
  await expect(message(here, 'Встреча в шесть')).toBeVisible()
  await expect(message(here, 'Код от двери')).toHaveCount(0)
})

test('a heart reaches somebody whose program was closed', async ({ people, space }) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await here.getByRole('button', { name: boris.name }).click()
  await there.getByRole('button', { name: anna.name }).click()
  await write(there, 'Доехали')
  await confirmDevices(there)
  await expect(message(here, 'Доехали')).toBeVisible()
  await untilRemembered(there)
  const tail = await there.evaluate(() => sessionStorage.getItem('tremzorchat-xmpp-resource'))
  await space.control('kick', `${boris.jid}/tremzorchat.web.${tail}`) // or the server waits for the page to return
  await there.goto('about:blank')
  await expect(here.getByRole('region', { name: boris.name })).toContainText('не в сети')
  await react(message(here, 'Доехали'))
  await Promise.all([keysReady(there), there.goBack()])
  await there.getByRole('button', { name: anna.name }).click()
  await expect(message(there, 'Доехали')).toContainText('🪐 1', { timeout: 30_000 })
})

test('what waits in one tab leaves from the other once the first is closed, in the order of writing', async ({
  people,
}) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const [first, there] = await Promise.all([anna.opens(), boris.opens()])
  const die = await mortalLine(first)
  await Promise.all([signIn(first, anna), signIn(there, boris)])
  await there.getByRole('button', { name: anna.name }).click()
  await first.getByRole('button', { name: boris.name }).click()
  await write(first, 'Привет')
  await confirmDevices(first)
  await expect(message(there, 'Привет')).toBeVisible()
  await untilRemembered(first)

  die(true)
  await write(first, 'Раз')
  const second = await first.context().newPage()
  await second.goto(first.url())
  await second.getByRole('button', { name: boris.name }).click()
  await expect(second.getByRole('button', { name: 'Нужно ваше действие, паспорт' })).toBeVisible()
  await write(first, 'Два')
  await first.close()
  await write(second, 'Три')
  await expect(message(there, 'Три')).toBeVisible({ timeout: 60_000 })
  const said = await there.locator('.msg-text').allTextContents()
  expect(said).toEqual(['Привет', 'Раз', 'Два', 'Три'])
})
