import { readFileSync } from 'node:fs'
import type { Page } from '@playwright/test'
import { domain } from '../space/server'
import { confirmDevices } from './support/devices'
import { attach, pick, savedAttachment } from './support/files'
import { enterGroup } from './support/groups'
import { expect, test } from './support/journey'
import { signIn, signInWithKeys } from './support/signIn'

const fileService = `https://share.${domain}/**`
const contract = Buffer.from('Договор о тайне. '.repeat(200))

/** Half a second of moving picture. What doesn't play is shown as a file. */
async function makeFilm(page: Page): Promise<Buffer> {
  const film = await page.evaluate(async () => {
    const canvas = document.createElement('canvas')
    const picture = canvas.getContext('2d')!
    const recorder = new MediaRecorder(canvas.captureStream(), { mimeType: 'video/webm' })
    const recorded = new Promise<Blob>((resolve) => (recorder.ondataavailable = ({ data }) => resolve(data)))
    recorder.start()
    for (let x = 0; x < 100; x += 20) {
      picture.fillRect(x, 0, 10, 10)
      await new Promise((resolve) => setTimeout(resolve, 100))
    }
    recorder.stop()
    return [...new Uint8Array(await (await recorded).arrayBuffer())]
  })
  return Buffer.from(film)
}

const openChat = (page: Page, name: string) => page.getByRole('button', { name }).first().click()

test('a file arrives as it was, and the server can neither read nor name it', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await openChat(here, boris.name)
  await openChat(there, anna.name)
  const large = Buffer.alloc(9 * 1024 * 1024, contract) // a worker encrypts and decrypts it
  const upload = here.waitForRequest((request) => request.method() === 'PUT')
  await attach(here, 'договор.pdf', large)
  const stored = await upload
  expect(stored.url()).toMatch(/\/[0-9a-f-]{36}\.bin$/)
  expect(await stored.headerValue('content-type')).toBe('application/octet-stream')
  expect(await stored.headerValue('content-length')).toBe(String(large.length + 16))

  const saved = await savedAttachment(there, 'договор.pdf')
  expect(saved.name).toBe('договор.pdf')
  expect(saved.bytes.equals(large)).toBe(true)
})

test('an attachment that does not come can be looked into and asked for again', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await openChat(here, boris.name)
  await openChat(there, anna.name)
  await there.route(fileService, (route) =>
    route.fulfill({ status: 404, headers: { 'access-control-allow-origin': '*' } }),
  )
  await attach(here, 'фильм.webm', await makeFilm(here), 'video/webm')
  await expect(there.getByText('Не удалось расшифровать файл')).toBeVisible()
  await expect(there.getByText(`Сервер share.${domain} не нашёл файл (HTTP 404).`)).toBeVisible()
  await there.getByRole('button', { name: 'Посмотреть процесс' }).click()
  const steps = there.getByRole('dialog', { name: 'Процесс расшифровки' })
  await expect(steps).toContainText('Не удалось получить файл')
  await expect(steps).toContainText('Не получилось за')
  await steps.getByRole('button', { name: 'Закрыть журнал' }).click()

  await there.unroute(fileService)
  await there.getByRole('button', { name: 'Повторить' }).click()
  await expect(there.locator('video[src^="blob:"]')).toBeVisible()
})

test('what was recorded in Firefox, which leaves out how to seek in it, plays from any place', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await openChat(here, boris.name)
  await openChat(there, anna.name)
  // As a film: a voice of that kind is put right before it leaves.
  await attach(here, 'песня.webm', readFileSync('e2e/support/firefox.webm'), 'video/webm')
  const heard = there.locator('video[src^="blob:"]').evaluate(async (film: HTMLVideoElement) => {
    film.currentTime = 1
    await new Promise((resolve) => film.addEventListener('seeked', resolve, { once: true }))
    const { duration } = film
    await film.play()
    await new Promise((resolve) => film.addEventListener('ended', resolve, { once: true }))
    return duration
  })
  expect(await heard).toBeCloseTo(2, 0)
})

test('a file that the file service missed goes by itself, once, while the chat stays online', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await openChat(here, boris.name)
  await openChat(there, anna.name)
  let refused = 0
  await here.route(fileService, (route) => route.abort().then(() => refused++))
  await attach(here, 'смета.pdf', contract)
  await expect(here.getByText(/^Файл сохранён, отправим сами/)).toBeVisible()
  const waiting = here.getByRole('region', { name: 'Вложения' })
  await expect(waiting).toContainText('ждёт')
  await expect.poll(() => refused).toBeGreaterThan(1) // the try that follows at once
  await here.unroute(fileService)
  await expect(there.getByTitle('Скачать вложение')).toBeVisible({ timeout: 45_000 })
  await expect(waiting).toBeHidden()
  await expect(there.getByTitle('Скачать вложение')).toHaveCount(1)
})

test('while a film is uploaded the next photo goes to whom it was meant for, also after a restart', async ({
  people,
}) => {
  const [anna, boris, clara] = await people('anna', 'boris', 'clara')
  const [here, there, elsewhere] = await Promise.all([anna.opens(), boris.opens(), clara.opens()])
  await Promise.all([signInWithKeys(here, anna), signInWithKeys(there, boris), signInWithKeys(elsewhere, clara)])
  await openChat(there, anna.name)
  await openChat(elsewhere, anna.name)
  const pack = here.getByRole('region', { name: 'Вложения' })
  const write = async (text: string) => {
    await here.locator('.composer textarea').fill(text)
    await here.keyboard.press('Enter')
  }
  await openChat(here, boris.name)
  let uploads = 0
  await here.route(fileService, (route) => {
    if (route.request().method() === 'PUT' && uploads++ === 0) return new Promise(() => {}) // the film's goes on and on
    return route.continue()
  })
  await attach(here, 'фильм.pdf', Buffer.alloc(3_000_000, contract))
  await expect(pack).toContainText('фильм.pdf')
  await pick(here, 'паспорт.pdf', contract)
  await write('А это наш паспорт')
  await confirmDevices(here)
  await expect(there.getByRole('log').getByText('А это наш паспорт')).toBeVisible()
  await expect(there.getByTitle('Скачать вложение')).toHaveText([/паспорт/])
  await expect(pack).not.toContainText('паспорт')

  await openChat(here, clara.name)
  await write('Привет, Клара')
  await confirmDevices(here)
  await expect(elsewhere.getByRole('log').getByText('Привет, Клара')).toBeVisible()
  await here.unroute(fileService)
  await here.reload()
  // By key: the film may just move the rows, and a mouse means the one that stood there half a second ago.
  await here.getByRole('button', { name: clara.name }).first().press('Enter')
  await write('Как дела?')
  await expect(there.getByTitle('Скачать вложение')).toHaveText([/паспорт/, /фильм/], { timeout: 45_000 })
  await expect(elsewhere.getByRole('log').getByText('Как дела?')).toBeVisible()
  await expect(elsewhere.getByTitle('Скачать вложение')).toHaveCount(0)
})

test('a file for a group waits until its members are allowed, and then everybody has it once', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  const name = `Поход ${anna.name}`
  for (const page of [here, there]) await enterGroup(page, name)
  await there.getByRole('button', { name: 'Разрешить всем' }).click()
  await here.getByRole('button', { name: 'Позже' }).click()
  await attach(here, 'маршрут.pdf', contract)
  await expect(here.getByRole('region', { name: 'Вложения' })).toContainText('ждёт')
  await here.getByRole('button', { name: 'Проверить участников' }).click()
  await here.getByRole('button', { name: 'Разрешить всем' }).click()

  expect((await savedAttachment(there, 'маршрут.pdf')).bytes.equals(contract)).toBe(true)
  await expect(here.getByRole('region', { name: 'Вложения' })).toBeHidden()
  for (const page of [here, there]) await expect(page.getByTitle('Скачать вложение')).toHaveText([/маршрут\.pdf/])
})

test('a film that another program sends without encryption plays', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const page = await anna.opens()
  await signIn(page, anna)
  const there = await boris.connects()
  const film = await makeFilm(page)
  const wish = `<request xmlns="urn:xmpp:http:upload:0" filename="film.webm" size="${film.length}" content-type="video/webm"/>`
  const slot = await there.iq('get', wish, `share.${domain}`)
  const [put, link] = ['put', 'get'].map((kind) => new RegExp(`<${kind}[^>]* url=['"]([^'"]+)`).exec(slot)![1]!)
  const headers = { authorization: /<header[^>]*>([^<]+)/.exec(slot)![1]!, 'content-type': 'video/webm' }
  await page.evaluate(
    ([url, init, bytes]) => fetch(url, { ...init, method: 'PUT', body: new Uint8Array(bytes) }).then(() => {}),
    [put!, { headers }, [...film]] as const,
  )
  there.send(`<message xmlns="jabber:client" type="chat" to="${anna.jid}"><body>${link}</body></message>`)
  await openChat(page, boris.name)
  const readyState = () => page.locator('video').evaluate((player: HTMLVideoElement) => player.readyState)
  await expect.poll(readyState).toBeGreaterThan(0)
})
