import type { Page } from '@playwright/test'
import { tap } from './support/fingers'
import { allowWhoeverComes, enterGroup } from './support/groups'
import { expect, type Someone, test } from './support/journey'
import { message } from './support/messages'
import { signIn, untilRemembered } from './support/signIn'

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
  const react = async (page: Page, emoji: string) => {
    await tap(page, message(page, 'Пироги готовы').locator('.msg-text'))
    await tap(page, page.getByRole('button', { name: emoji, exact: true }))
  }
  await hers.getByLabel('Сообщение', { exact: true }).fill('Пироги готовы')
  await tap(hers, hers.getByRole('button', { name: 'Отправить', exact: true }))
  for (const page of others) await expect(message(page, 'Пироги готовы')).toBeVisible()
  await react(others[0]!, '🔥')
  await expect(message(hers, 'Пироги готовы')).toContainText('🔥 1')
  await untilRemembered(hers)

  const tail = await hers.evaluate(() => sessionStorage.getItem('tremzorchat-xmpp-resource'))
  await space.control('kick', `${clara.jid}/tremzorchat.web.${tail}`) // or the server waits for the page to return
  await hers.goto('about:blank')
  await react(others[0]!, '🔥')
  for (const page of others) await react(page, '❤️')
  for (const page of others) await expect(message(page, 'Пироги готовы')).toContainText('❤️ 2')

  await hers.goBack()
  const row = hers.getByRole('button', { name })
  for (const _again of ['wakes up', 'loads anew']) {
    await tap(hers, row)
    await expect(message(hers, 'Пироги готовы')).toContainText('❤️ 2')
    await expect(message(hers, 'Пироги готовы')).not.toContainText('🔥')
    await hers.reload()
  }
  await expect(row.getByLabel(/непрочитанных/)).toHaveCount(0)
})
