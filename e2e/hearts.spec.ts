import type { Page } from '@playwright/test'
import { hold, tap } from './support/fingers'
import { allowWhoeverComes, enterGroup } from './support/groups'
import { expect, type Someone, test } from './support/journey'
import { message } from './support/messages'
import { react } from './support/reactions'
import { signIn, signInWithKeys, untilRemembered } from './support/signIn'

const phone = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true }

test('in a group hearts reach whoever slept, and one that was taken back in her sleep is gone', async ({
  people,
  space,
}) => {
  test.slow()
  const [clara, anna, boris] = await people('clara', 'anna', 'boris')
  const name = `Дача ${clara.name}`
  const inGroup = async (person: Someone): Promise<Page> => {
    const page = await person.opens(phone)
    await signIn(page, person)
    await allowWhoeverComes(page)
    await enterGroup(page, name)
    return page
  }
  const hers = await inGroup(clara)
  const others = [await inGroup(anna), await inGroup(boris)]
  const reactWith = async (page: Page, emoji: string) => {
    await tap(page, message(page, 'Пироги готовы').locator('.msg-text'))
    await tap(page, page.getByRole('button', { name: emoji, exact: true }))
  }
  await hers.getByLabel('Сообщение', { exact: true }).fill('Пироги готовы')
  await tap(hers, hers.getByRole('button', { name: 'Отправить', exact: true }))
  for (const page of others) await expect(message(page, 'Пироги готовы')).toBeVisible()
  await reactWith(others[0]!, '🔥')
  await expect(message(hers, 'Пироги готовы')).toContainText('🔥 1')
  await untilRemembered(hers)

  const tail = await hers.evaluate(() => sessionStorage.getItem('tremzorchat-xmpp-resource'))
  await space.control('kick', `${clara.jid}/tremzorchat.web.${tail}`) // or the server waits for the page to return
  await hers.goto('about:blank')
  await reactWith(others[0]!, '🔥')
  for (const [before, page] of others.entries()) {
    await reactWith(page, '❤️')
    for (const each of others) await expect(message(each, 'Пироги готовы')).toContainText(`❤️ ${before + 1}`)
  }

  await hers.goBack()
  const row = hers.getByRole('button', { name })
  for (const _again of ['wakes up', 'loads anew']) {
    await tap(hers, row)
    await expect(message(hers, 'Пироги готовы')).toContainText('❤️ 2')
    await expect(message(hers, 'Пироги готовы')).not.toContainText('🔥')
    await hold(hers, message(hers, 'Пироги готовы').locator('.msg-text'))
    await expect(hers.getByRole('menu')).toContainText(`❤️ ${anna.name}, ${boris.name}`)
    await hers.reload()
  }
  await expect(row.getByLabel(/непрочитанных/)).toHaveCount(0)
})

test('each chat tells that somebody signed in with a new device; once confirmed it shows the notes and their hearts', async ({
  people,
}) => {
  const [anna] = await people('anna')
  const here = await anna.opens()
  await signInWithKeys(here, anna)
  await here.getByRole('button', { name: 'Избранное' }).first().click()
  const line = here.getByRole('status').filter({ hasText: 'В ваш аккаунт вошли с нового устройства' })
  await expect(line).toHaveCount(0)

  const fresh = await anna.opens(phone)
  await signInWithKeys(fresh, anna)
  await expect(line).toBeVisible()
  await here.getByRole('button', { name: 'Проверить', exact: true }).click()
  await here.getByRole('listitem').getByRole('button', { name: 'Проверить', exact: true }).click()
  await here.getByRole('button', { name: 'Отпечатки совпадают' }).click()
  await here.getByRole('button', { name: 'Закрыть', exact: true }).click()
  await expect(line).toHaveCount(0)

  await here.getByLabel('Сообщение', { exact: true }).fill('Купить хлеб')
  await here.getByRole('button', { name: 'Отправить', exact: true }).click()
  await tap(fresh, fresh.getByRole('button', { name: 'Избранное' }).first())
  await expect(message(fresh, 'Купить хлеб')).toBeVisible()
  await react(message(here, 'Купить хлеб'))
  await expect(message(fresh, 'Купить хлеб')).toContainText('🪐 1')
})
