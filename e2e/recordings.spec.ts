import type { Page } from '@playwright/test'
import { domain } from '../space/server'
import { expect, test } from './support/journey'
import { signInWithKeys } from './support/signIn'

const openChat = (page: Page, name: string) => page.getByRole('button', { name }).first().click()

test('a call that rings neither sends nor loses what is being recorded for somebody else', async ({ people }) => {
  test.slow() // three browsers
  const [anna, boris, clara] = await people('anna', 'boris', 'clara')
  const [here, friend, caller] = await Promise.all([anna.opens(), boris.opens(), clara.opens()])
  await Promise.all([signInWithKeys(here, anna), signInWithKeys(friend, boris), signInWithKeys(caller, clara)])
  await openChat(here, boris.name)
  await openChat(friend, anna.name)
  await openChat(caller, anna.name)
  const answer = here.getByRole('button', { name: 'Ответить', exact: true })
  const call = async () => {
    await caller.getByRole('button', { name: 'Позвонить' }).click()
    await expect(answer).toBeVisible()
  }
  const hangUp = () => caller.getByRole('button', { name: 'Положить трубку' }).first().click()

  await here.getByRole('button', { name: 'Голосовое' }).click()
  await expect(here.getByText('0:02')).toBeVisible()
  await call()
  const waiting = here.getByRole('region', { name: 'Вложения' })
  await expect(waiting).toContainText('voice-')
  await hangUp()

  await here.getByTitle('Кака: записать видео-ноту').click()
  const recorder = here.getByRole('dialog', { name: 'Кака' })
  await recorder.getByRole('button', { name: 'Запись' }).click()
  await expect(recorder.getByRole('timer')).toHaveText(/^2с/)
  await call()
  await answer.click()
  await expect(recorder.getByRole('button', { name: 'Продолжить' })).toBeAttached()
  await hangUp()
  await expect(answer).toBeHidden()
  await recorder.getByRole('button', { name: 'Закрыть' }).click()
  await expect(here.getByText('Запись не отправлена и пропадёт.')).toBeVisible()
  await here.keyboard.press('Escape')
  await recorder.getByRole('button', { name: 'Отправить' }).click()
  await expect(friend.getByTitle('Смотреть')).toBeVisible()
  await expect(friend.locator('audio')).toHaveCount(0)
})

for (const shell of ['web', 'desktop'] as const)
  test(`what was recorded while the file service was away goes after a restart (${shell})`, async ({ people }) => {
    const [anna, boris] = await people('anna', 'boris')
    const there = await boris.opens()
    const here = shell === 'web' ? await anna.opens() : (await anna.opensDesktop()).page
    await Promise.all([signInWithKeys(here, anna), signInWithKeys(there, boris)])
    await openChat(here, boris.name)
    await openChat(there, anna.name)
    await here.route(`https://share.${domain}/**`, (route) => route.abort())

    await here.getByRole('button', { name: 'Голосовое' }).click()
    await expect(here.getByText('0:02')).toBeVisible()
    await here.getByRole('button', { name: 'Отправить голосовое' }).click()
    await expect(here.getByText(/^Файл сохранён, отправим сами/).first()).toBeVisible()
    await here.getByTitle('Кака: записать видео-ноту').click()
    const recorder = here.getByRole('dialog', { name: 'Кака' })
    await recorder.getByRole('button', { name: 'Запись' }).click()
    await expect(recorder.getByRole('timer')).toHaveText(/^[4-9]с/)
    await recorder.getByRole('button', { name: 'Отправить' }).click()
    await expect(here.getByRole('img', { name: 'Ждём связь – отправим сами' })).toBeVisible()

    await here.unroute(`https://share.${domain}/**`)
    await here.reload()
    await openChat(here, boris.name)
    await expect(there.getByTitle('Смотреть')).toHaveCount(1, { timeout: 60_000 })
    await expect(there.getByRole('button', { name: 'Слушать' })).toHaveCount(1, { timeout: 60_000 })
    await expect(here.getByRole('region', { name: 'Вложения' })).toBeHidden()
  })
