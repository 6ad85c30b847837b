import type { Page } from '@playwright/test'
import { domain } from '../space/server'
import { expect, test } from './support/journey'
import { signInWithKeys } from './support/signIn'

const openChat = (page: Page, name: string) => page.getByRole('button', { name }).first().click()

for (const shell of ['web', 'desktop'] as const)
  test(`what was recorded while the file service was away goes after a restart (${shell})`, async ({ people }) => {
    const [anna, boris] = await people('anna', 'boris')
    const there = await boris.opens()
    const here = shell === 'web' ? await anna.opens() : (await anna.opensDesktop()).page
    await Promise.all([signInWithKeys(here, anna), signInWithKeys(there, boris)])
    await openChat(here, boris.name)
    await openChat(there, anna.name)
    await here.route(`https://share.${domain}/**`, (route) => route.abort())

    await here.getByRole('button', { name: 'Голосовое' }).press('Enter')
    await expect(here.getByText(/^0:0[2-9]$/)).toBeVisible()
    await here.getByRole('button', { name: 'Отправить голосовое' }).click()
    await expect(here.getByText(/^Файл сохранён, отправим сами/).first()).toBeVisible()
    await here.getByTitle('Кака: записать видео-ноту').click()
    const recorder = here.getByRole('dialog', { name: 'Кака' })
    await recorder.getByRole('button', { name: 'Запись' }).click()
    await expect(recorder.getByRole('timer')).toHaveText(/^([4-9]|\d\d)с/)
    await recorder.getByRole('button', { name: 'Отправить' }).click()
    await expect(here.getByRole('img', { name: 'Ждём связь – отправим сами' })).toBeVisible()

    await here.unroute(`https://share.${domain}/**`)
    await here.reload()
    await openChat(here, boris.name)
    await expect(there.getByTitle('Смотреть')).toHaveCount(1, { timeout: 60_000 })
    await expect(there.getByRole('button', { name: 'Слушать' })).toHaveCount(1, { timeout: 60_000 })
    await expect(here.getByRole('region', { name: 'Вложения' })).toBeHidden()
  })
