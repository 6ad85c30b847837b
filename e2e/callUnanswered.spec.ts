import type { Page } from '@playwright/test'
import { expect, type Someone, test } from './support/journey'
import { caughtUp, signIn, signInWithKeys, untilRemembered } from './support/signIn'

const PHONE = { width: 390, height: 844 }
const DESK = { width: 1280, height: 800 }

/** A page whose time the test moves on, with all microphones that it ever opened. */
async function enter(page: Page, person: Someone): Promise<void> {
  await page.clock.install()
  await page.addInitScript(() => {
    const devices = navigator.mediaDevices
    const open = devices.getUserMedia.bind(devices)
    window.openedTracks = []
    devices.getUserMedia = async (asked) => {
      const stream = await open(asked)
      window.openedTracks.push(...stream.getTracks())
      return stream
    }
  })
  await page.reload()
  await signInWithKeys(page, person)
}

declare global {
  interface Window {
    openedTracks: MediaStreamTrack[]
  }
}

const openTracks = (page: Page) =>
  page.evaluate(() => window.openedTracks.filter(({ readyState }) => readyState === 'live').length)

test('a call that nobody takes stays in both chats; one whose caller is gone ends by itself', async ({ people }) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const here = await anna.opens({ viewport: PHONE })
  const { page: there } = await boris.opensDesktop({ viewport: DESK })
  /** To whom his signals of calls went. */
  const told: string[] = []
  there.on('websocket', (socket) =>
    socket.on('framesent', ({ payload }) => {
      const frame = String(payload)
      if (frame.includes('kind="call"')) told.push(/ to="([^"]+)/.exec(frame)![1]!)
    }),
  )
  await Promise.all([enter(here, anna), enter(there, boris)])
  await here.getByRole('button', { name: boris.name }).first().click()
  await there.getByRole('button', { name: anna.name }).first().click()
  await here.getByRole('button', { name: 'Позвонить' }).click()
  await expect(there.getByText('Входящий звонок', { exact: true })).toBeVisible()
  await expect(here.getByText('Звонок…')).toBeVisible()
  await here.clock.fastForward(46_000)
  const unanswered = here.getByText('📞 Не ответили')
  const missed = there.getByText('📞 Пропущенный звонок')
  await expect(unanswered).toBeVisible()
  await expect(missed).toBeVisible()
  expect(await openTracks(here)).toBe(0)

  await here.getByRole('button', { name: 'Позвонить' }).click()
  await expect(there.getByRole('button', { name: 'Ответить' })).toBeVisible()
  await here.close()
  const before = told.length
  await there.getByRole('button', { name: 'Ответить' }).click()
  // His other devices and the caller hear of it; the minute begins, or a little later with a slow microphone.
  await expect.poll(() => new Set(told.slice(before)).size).toBe(2)
  await expect(async () => {
    await there.clock.fastForward(61_000)
    await expect(there.getByText('Связь потеряна (нет ответа)').first()).toBeVisible({ timeout: 1000 })
  }).toPass()
  expect(await openTracks(there)).toBe(0)

  await there.setViewportSize(PHONE)
  await there.reload()
  await there.getByRole('button', { name: anna.name }).first().click()
  await expect(missed).toBeVisible()
  await expect(missed).toHaveCount(1)
})

test('who was called while his program was closed learns of it', async ({ people }) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const here = await anna.opens({ viewport: PHONE })
  const computer = await boris.opens({ viewport: DESK })
  await Promise.all([signInWithKeys(here, anna), caughtUp(computer), signIn(computer, boris)])
  await untilRemembered(computer)
  await computer.goto('about:blank')
  await here.getByRole('button', { name: boris.name }).first().click()
  await here.getByRole('button', { name: 'Позвонить' }).click()
  await expect(here.getByText('Звонок…')).toBeVisible()
  await here.getByRole('button', { name: 'Положить трубку' }).last().click()
  await expect(here.getByText('Звонок…')).toBeHidden()

  await computer.clock.install()
  await Promise.all([caughtUp(computer), computer.goBack()])
  const line = computer.getByRole('button', { name: anna.name }).filter({ hasText: 'Вам звонили' })
  await expect(async () => {
    await computer.clock.fastForward(100_000) // it might still be ringing
    await expect(line).toBeVisible({ timeout: 10_000 })
  }).toPass()
  await expect(line.getByLabel('непрочитанных: 1')).toBeVisible()
})
