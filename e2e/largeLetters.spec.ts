import type { Locator } from '@playwright/test'
import { middleOf, swipe, tap, touch } from './support/fingers'
import { expect, test } from './support/journey'
import { signIn, signInWithKeys } from './support/signIn'

/** Texts that lie over each other. */
const clashes = (area: Locator): Promise<string[]> =>
  area.evaluate((root) => {
    const texts: { text: string; box: DOMRect }[] = []
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
    const range = document.createRange()
    for (let node = walker.nextNode(); node; node = walker.nextNode()) {
      range.selectNodeContents(node)
      texts.push({ text: node.textContent!, box: range.getBoundingClientRect() })
    }
    return texts.flatMap(({ text, box }, at) =>
      texts
        .slice(at + 1)
        .filter(({ box: other }) => {
          const across = Math.min(box.right, other.right) - Math.max(box.left, other.left)
          const down = Math.min(box.bottom, other.bottom) - Math.max(box.top, other.top)
          return across > 1 && down > 6 // lines may touch
        })
        .map((other) => `${text} / ${other.text}`),
    )
  })

test('with letters twice as large a small phone shows whole words, and a swipe brings the rest', async ({ people }) => {
  const [anna] = await people('anna', 'boris', 'clara', 'dima', 'olga')
  const page = await anna.opens({ viewport: { width: 360, height: 640 }, hasTouch: true, isMobile: true })
  const browser = await page.context().newCDPSession(page)
  await browser.send('Page.setFontSizes', { fontSizes: { standard: 32, fixed: 26 } })

  const help = page.getByRole('button', { name: 'Вопросы о входе' })
  await expect(help).toBeInViewport({ ratio: 1 })
  await signIn(page, anna)
  await expect(page.getByRole('button', { name: 'olga' })).toBeVisible()
  expect(await clashes(page.locator('.app-shell'))).toEqual([])

  await tap(page, page.getByRole('button', { name: 'Избранное' }))
  await touch(page, 'touchStart', await middleOf(page.getByRole('button', { name: 'Голосовое', exact: true })))
  await expect(page.getByRole('button', { name: 'Отправить голосовое' })).toBeInViewport({ ratio: 1 })
  await touch(page, 'touchEnd')
  await page.goBack()

  await tap(page, page.getByRole('button', { name: 'Меню: новый разговор' }))
  await tap(page, page.getByRole('menuitem', { name: 'Карта' }))
  const last = page.getByRole('list', { name: 'Люди' }).getByText('olga')
  await expect(async () => {
    await swipe(page, [180, 440], [0, -300])
    await expect(last).toBeInViewport({ ratio: 1, timeout: 1000 })
  }).toPass()
})

test('with large letters the button that lets a first text go stands in view below its explanation', async ({
  people,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  await signInWithKeys(await boris.opens(), boris)
  const page = await anna.opens({ viewport: { width: 412, height: 839 }, hasTouch: true, isMobile: true })
  const browser = await page.context().newCDPSession(page)
  await browser.send('Page.setFontSizes', { fontSizes: { standard: 24, fixed: 20 } })
  await signInWithKeys(page, anna)
  await tap(page, page.getByRole('button', { name: boris.name }))
  await page.getByLabel('Сообщение', { exact: true }).fill('Привет')
  await tap(page, page.getByRole('button', { name: 'Отправить', exact: true }))

  const confirm = page.getByRole('button', { name: 'Подтвердить отпечаток' })
  await expect(confirm).toBeInViewport({ ratio: 1 })
  await page.setViewportSize({ width: 360, height: 640 })
  await expect(confirm).toBeInViewport({ ratio: 1 })
  await tap(page, confirm)
  await tap(page, page.getByRole('button', { name: 'Доверять устройству' }))
  await expect(page.getByRole('img', { name: 'На сервере', includeHidden: true })).toBeVisible()
})
