import { expect, test } from './support/journey'
import { signIn } from './support/signIn'

test('a menu stays inside the window, and the keyboard finds its way round it and back', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const { page } = await anna.opensDesktop({ viewport: { width: 600, height: 300 } })
  await signIn(page, anna)
  const row = page.getByRole('button', { name: boris.name })
  await expect(row).toBeVisible()
  const { width, height } = (await row.boundingBox())!
  await row.click({ button: 'right', position: { x: width - 12, y: height - 12 } })

  const menu = page.getByRole('menu')
  const corner = () => menu.boundingBox().then((box) => box && [box.x + box.width, box.y + box.height])
  await expect.poll(corner).toEqual([592, 292])
  const items = menu.getByRole('menuitem')
  await expect(items.first()).toBeFocused()
  await page.keyboard.press('ArrowUp')
  await expect(items.last()).toBeFocused()
  await expect(items.last()).toHaveText('Удалить чат (у меня)')
  await expect(items.last()).toBeInViewport()
  await expect(menu.locator('hr ~ :last-child')).toBeFocused()
  await page.keyboard.press('ArrowDown')
  await expect(items.first()).toBeFocused()
  await page.keyboard.press('Escape')
  await expect(row).toBeFocused()
})

test('on a phone a menu is a sheet, which a long enough pull closes', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const page = await anna.opens({ viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true })
  await signIn(page, anna)
  await page.getByRole('button', { name: boris.name }).click({ button: 'right' })
  const sheet = page.getByRole('menu')
  const pull = async (distance: number) => {
    await expect.poll(() => sheet.boundingBox().then((box) => box && Math.round(box.y + box.height))).toBe(844)
    const handle = page.locator('.ui-sheet-handle')
    await handle.hover({ position: { x: 100, y: 8 } })
    const { x, y } = (await handle.boundingBox())!
    await page.mouse.move(x + 100, Math.round(y) + 8)
    await page.mouse.down()
    await page.mouse.move(x + 100, Math.round(y) + 8 + distance)
    await page.mouse.up()
  }
  await pull(72)
  await pull(73)
  await expect(sheet).toBeHidden()
})
