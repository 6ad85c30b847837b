import { truncateSync, writeFileSync } from 'node:fs'
import type { Page } from '@playwright/test'
import { confirmDevices } from './support/devices'
import { expect, test } from './support/journey'
import { signIn } from './support/signIn'

const field = (page: Page) => page.getByRole('textbox', { name: 'Сообщение', exact: true })
const open = (page: Page, name: string) => page.getByRole('button', { name }).click()
const chat = (page: Page, name: string) => page.getByRole('region', { name })

/** A photo whose left half is transparent. */
const halfPhoto = (page: Page, width: number, height: number) =>
  page.evaluate(
    ([w, h]) => {
      const canvas = Object.assign(document.createElement('canvas'), { width: w, height: h })
      const context = canvas.getContext('2d')!
      const right = context.createImageData(w / 2, h)
      right.data.forEach((_, n, data) => (data[n] = n % 4 === 3 ? 255 : 100 + Math.random() * 40))
      context.putImageData(right, w / 2, 0)
      return canvas.toDataURL('image/png').split(',')[1]!
    },
    [width, height] as const,
  )

test('a text that was not sent waits in its chat, for nobody else', async ({ people }) => {
  const [anna, boris, clara] = await people('anna', 'boris', 'clara')
  const page = await anna.opens()
  await signIn(page, anna)
  await open(page, boris.name)
  await field(page).fill('Не забыть бы спросить')
  await open(page, clara.name)
  await expect(field(page)).toHaveValue('')
  await open(page, boris.name)
  await expect(field(page)).toHaveValue('Не забыть бы спросить')

  await page.reload()
  await open(page, boris.name)
  await expect(field(page)).toHaveValue('Не забыть бы спросить')

  // Somebody else signs in on this device, and the first one never signed out.
  await page.evaluate(() => sessionStorage.setItem('tremzorchat-skip-autologin', '1'))
  await page.reload()
  await signIn(page, clara)
  await open(page, boris.name)
  await expect(field(page)).toHaveValue('')
})

test('without encryption goes only what the user agreed to', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const page = await anna.opens()
  await signIn(page, anna)
  const there = await boris.connects()
  await open(page, boris.name)
  await page.getByRole('button', { name: 'Режим без сквозного шифрования' }).click()
  await page.getByRole('button', { name: 'Включить без шифрования' }).click()

  await field(page).fill('Секрет')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Отмена' }).click()
  await expect(field(page)).toHaveValue('Секрет')
  await field(page).fill('Погода хорошая')
  await page.getByRole('button', { name: 'Отправить без шифрования' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Отправить без шифрования' }).click()
  const message = await there.receives(/<body>Погода/)
  expect(message).not.toContain('<encrypted')
  expect(there.received.join()).not.toContain('Секрет')
  await expect(field(page)).toHaveValue('')

  // An answer quotes what may have been secret.
  await chat(page, boris.name).getByText('Погода хорошая').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Ответить' }).click()
  await expect(field(page)).toBeFocused()
  await expect(page.getByText('Этот черновик отправится с шифрованием')).toBeVisible()
})

test('pictures arrive small and on white', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await open(here, boris.name)
  await open(there, anna.name)

  const picture = Buffer.from(await halfPhoto(here, 2000, 1200), 'base64')
  await here.locator('input[type=file]').setInputFiles({ name: 'солнце.png', mimeType: 'image/png', buffer: picture })
  await here.getByRole('button', { name: 'Отправить', exact: true }).click()
  const arrived = chat(there, anna.name).locator('img[src^="blob:"]')
  await expect(arrived).toBeVisible()
  const looks = await arrived.evaluate((image: HTMLImageElement) => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 1, height: 1 })
    const context = canvas.getContext('2d')!
    context.drawImage(image, 0, 0)
    return { width: image.naturalWidth, corner: [...context.getImageData(0, 0, 1, 1).data] }
  })
  expect(looks.width).toBe(1600)
  for (const light of looks.corner) expect(light).toBeGreaterThan(250)
})

test('a voice goes where it was spoken, unless it is slid away', async ({ people }) => {
  const [anna, boris, clara] = await people('anna', 'boris', 'clara')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await open(here, boris.name)
  await open(there, anna.name)

  const voices = chat(there, anna.name).locator('audio')
  const microphone = here.getByRole('button', { name: 'Голосовое', exact: true })
  const hold = async () => {
    const box = (await microphone.boundingBox())!
    await here.mouse.move(box.x + 10, box.y + 10)
    await here.mouse.down()
    await expect(here.getByText('← отмена · ↑ замок')).toBeVisible()
    return box
  }
  const box = await hold()
  await here.mouse.move(box.x - 70, box.y + 10)
  await here.mouse.up()
  await expect(here.getByText('← отмена · ↑ замок')).toBeHidden()

  await hold()
  await expect(here.getByText('0:01')).toBeVisible()
  await here.mouse.up()
  await expect(voices).toHaveCount(1)

  // Started here, finished while another chat is open: it goes where it was begun.
  await microphone.click()
  await expect(here.getByText('замок: руки свободны')).toBeVisible()
  await open(here, clara.name)
  await expect(here.getByText('0:01')).toBeVisible()
  await here.getByRole('button', { name: 'Отправить голосовое' }).click()
  await expect(voices).toHaveCount(2)
})

test('on a phone a locked recording goes on through the list, other chats and the notes', async ({ people }) => {
  const [anna, boris, vera] = await people('anna', 'boris', 'vera')
  const [here, there] = await Promise.all([
    anna.opens({ viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true }),
    boris.opens(),
  ])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await open(there, anna.name)
  await open(here, boris.name)
  const box = (await here.getByRole('button', { name: 'Голосовое', exact: true }).boundingBox())!
  await here.mouse.move(box.x + 10, box.y + 10)
  await here.mouse.down()
  await expect(here.getByText('← отмена · ↑ замок')).toBeVisible()
  await here.mouse.move(box.x + 10, box.y - 80)
  await here.mouse.up()
  await expect(here.getByText('замок: руки свободны')).toBeVisible()

  const bar = here.locator('.recording').filter({ hasText: boris.name })
  await here.getByRole('button', { name: 'Назад к списку' }).click()
  await expect(bar).toBeVisible()
  await open(here, vera.name)
  await expect(bar).toBeVisible()
  await expect(bar).toHaveCount(1)
  await expect(here.getByRole('button', { name: 'Голосовое', exact: true })).toBeDisabled() // it would send what is for Boris
  await here.getByRole('button', { name: 'Назад к списку' }).click()
  await here.getByRole('button', { name: 'Сервисы' }).click()
  await here.getByRole('button', { name: 'Dodizo' }).click()
  await expect(here.getByText('Здесь начнётся ваша следующая идея.')).toBeVisible()
  await expect(bar).toContainText(/0:(0[3-9]|[1-5]\d)/)
  await here.getByRole('button', { name: 'Назад' }).click()
  await here.getByRole('button', { name: 'Чаты' }).click()
  await open(here, boris.name)

  // On a slow connection the recording is still leaving when the chat is opened again: texts overtake it.
  let lineIsFree = () => {}
  const slowLine = new Promise<void>((resolve) => (lineIsFree = resolve))
  await here.route('https://share.kavinta.test/**', (route) => slowLine.then(() => route.continue()))
  await here.getByRole('button', { name: 'Отправить голосовое' }).click()
  await expect(here.getByRole('progressbar', { name: /Отправка файла|Ещё не ушло/ })).toBeVisible()
  await here.getByRole('button', { name: 'Назад к списку' }).click()
  await open(here, boris.name)
  await field(here).fill('Послушай, когда придёт')
  await here.getByRole('button', { name: 'Отправить', exact: true }).click()
  await confirmDevices(here)
  await expect(chat(there, anna.name).getByText('Послушай, когда придёт')).toBeVisible()
  await expect(chat(there, anna.name).locator('audio')).toHaveCount(0)
  lineIsFree()
  await expect(chat(there, anna.name).locator('audio')).toHaveCount(1)
  await expect(chat(there, anna.name)).toContainText(/0:(0[3-9]|[1-5]\d)/) // all of it
})

test('a file that is too large for the server is offered to the other device', async ({ people }, info) => {
  const [anna, boris] = await people('anna', 'boris')
  const page = await anna.opens()
  await signIn(page, anna)
  await open(page, boris.name)
  const film = info.outputPath('отпуск.zip')
  writeFileSync(film, '')
  truncateSync(film, 300 * 1024 ** 2) // takes no room on the disk
  await page.locator('input[type=file]').setInputFiles(film)
  const offer = page.getByRole('region', { name: 'Прямая передача без серверов (P2P)' })
  await expect(offer).toContainText('отпуск.zip · 300.0 МБ')
  await expect(offer).toContainText('Файл больше лимита сервера (256.0 МБ)')
})
