import { createHash, randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { Page } from '@playwright/test'
import { deskOf, openDeskPages, showView } from './support/deskPages'
import { giveEars } from './support/hearing'
import { expect, test } from './support/programModules'

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
const desktop = (host: Page) => host.evaluate(() => window.madeUpComputer)

/** Where a point of the other screen lies in the picture, whose sides have the ratio of 4 to 3. */
async function placeOf(viewer: Page, x: number, y: number): Promise<[number, number]> {
  const stage = (await viewer.getByRole('application').boundingBox())!
  const width = Math.min(stage.width, (stage.height * 4) / 3)
  const height = (width * 3) / 4
  return [stage.x + (stage.width - width) / 2 + x * width, stage.y + (stage.height - height) / 2 + y * height]
}

/** The colour of the shown picture's corner. */
const corner = (page: Page) =>
  page.locator('video').evaluate((video: HTMLVideoElement) => {
    const pen = new OffscreenCanvas(1, 1).getContext('2d')!
    pen.drawImage(video, 0, 0, 8, 8, 0, 0, 1, 1)
    const [red = 0, green = 0, blue = 0] = pen.getImageData(0, 0, 1, 1).data
    return green > blue && green > red ? 'green' : blue > 20 ? 'blue' : 'black'
  })

test('whoever is allowed to works on the other computer, and leaves nothing pressed there', async ({
  context,
  moduleServer,
}) => {
  test.slow() // two pages that load each module by itself
  const { host, viewer, start } = await openDeskPages(context, moduleServer)
  await showView(viewer, true)
  await showView(host, false)
  await start()
  await expect(viewer.getByText('Ждём, пока на компьютере выберут монитор.')).toBeVisible()
  await host.getByRole('button', { name: 'Монитор 2' }).click()
  await expect(viewer.getByText('Только просмотр · включите управление на компьютере')).toBeVisible()
  await expect.poll(() => corner(viewer)).toBe('green')
  const button = await placeOf(viewer, 0.84, 0.19)
  await viewer.mouse.click(...button)

  await press(host, 'Разрешить управление')
  await expect.poll(() => deskOf(viewer)).toMatchObject({ peerArmed: true })
  expect(await host.evaluate(() => window.inputs)).toEqual([])
  await viewer.mouse.click(...button)
  await expect.poll(() => desktop(host)).toMatchObject({ clicks: 1 })
  const { pointer } = await desktop(host)
  expect(Math.abs(pointer.x - (-1024 + 0.84 * 1023))).toBeLessThan(3)
  expect(Math.abs(pointer.y - 0.19 * 767)).toBeLessThan(3)

  await press(viewer, 'Клавиши')
  await expect(viewer.getByPlaceholder('Введите текст для компьютера…')).toBeFocused()
  await viewer.keyboard.insertText('Привет')
  await expect.poll(() => desktop(host)).toMatchObject({ text: 'Привет' })
  await press(viewer, 'Скрыть клавиатуру')
  await viewer.keyboard.down('Shift')
  await expect.poll(() => desktop(host)).toMatchObject({ pressed: ['Shift'] })
  await press(viewer, 'Чат сеанса')
  await expect.poll(() => desktop(host)).toMatchObject({ pressed: [] })

  await press(viewer, 'Параметры управления')
  await press(viewer, 'Монитор 1')
  await expect.poll(() => corner(viewer)).toBe('blue')
  expect(await deskOf(host)).toMatchObject({ armed: true, note: expect.stringContaining('Управление включено.') })

  await viewer.mouse.move(...(await placeOf(viewer, 0.5, 0.5)))
  await viewer.mouse.down()
  await expect.poll(() => desktop(host)).toMatchObject({ pressed: ['левая кнопка'] })
  await viewer.close()
  await expect.poll(() => desktop(host)).toMatchObject({ pressed: [] })
  await host.evaluate(() => window.desk.stopDeskTransport())
  await expect.poll(() => desktop(host)).toMatchObject({ captures: 0 })
  expect(await host.evaluate(() => window.armings.at(-1))).toBe(false)
})

test('files, texts and voices pass beside the picture', async ({ context, moduleServer }) => {
  test.slow()
  const { host, viewer, start } = await openDeskPages(context, moduleServer)
  await showView(viewer, true)
  await showView(host, false)
  await start({ auto: true })
  await expect.poll(() => deskOf(viewer)).toMatchObject({ peerArmed: true })

  const buffer = randomBytes(2_000_000)
  const file = { name: 'отчёт.bin', mimeType: 'application/octet-stream', buffer }
  const downloading = viewer.waitForEvent('download')
  await Promise.all([viewer, host].map((page) => page.locator('input[type=file]').setInputFiles(file)))
  expect(readFileSync(await (await downloading).path()).equals(buffer)).toBe(true)
  await expect.poll(() => host.evaluate(() => window.saved.length)).toBe(1)
  const saved = await host.evaluate(async () => {
    const { fromBase64, toHex } = await import('/src/core/bytes.ts')
    const [{ fileName, dataBase64 } = { fileName: '', dataBase64: '' }] = window.saved
    return [fileName, toHex(new Uint8Array(await crypto.subtle.digest('SHA-256', fromBase64(dataBase64))))]
  })
  expect(saved).toEqual(['отчёт.bin', createHash('sha256').update(buffer).digest('hex')])

  await press(viewer, 'Чат сеанса')
  await viewer.getByPlaceholder('Сообщение в сеанс').fill('Готово')
  await viewer.keyboard.press('Enter')
  await expect(host.getByRole('log')).toContainText('Готово')
  await expect(host.locator('#toast-root')).toContainText('Link: Готово')

  await press(viewer, 'Включить голос')
  await press(host, 'Ответить голосом')
  await expect(viewer.getByRole('button', { name: 'Выключить голос' })).toBeVisible()
  for (const page of [viewer, host]) {
    await giveEars(page)
    const heard = () =>
      page.evaluate(async () => {
        const receivers = window.desk.currentDeskLink()!.connection!.getReceivers()
        return window.loudest(
          new MediaStream(receivers.map(({ track }) => track).filter(({ kind }) => kind === 'audio')),
        )
      })
    await expect.poll(heard).toBeGreaterThan(0.05)
  }
})
