import { test as base, type Page } from '@playwright/test'
import { pageBrowser } from './support/browser'
import { createCabin, openSection, rowOf } from './support/cabinScreens'
import { card, heard } from './support/callPage'
import { confirmDevices } from './support/devices'
import { familyDomain, type FamilyServer, startFamilyServer } from './support/familyServer'
import { attach } from './support/files'
import { allowWhoeverComes, enterGroup } from './support/groups'
import { giveEars } from './support/hearing'
import { expect, openProfile } from './support/journey'
import { caughtUp, signInWithKeys } from './support/signIn'

const test = base.extend<object, { server: FamilyServer }>({
  server: [
    async ({}, provide) => {
      const server = await startFamilyServer()
      await provide(server)
      await server.stop()
    },
    { scope: 'worker', timeout: 90_000 },
  ],
  launchOptions: [
    ({ launchOptions, server }, provide) =>
      provide({
        ...launchOptions,
        executablePath: pageBrowser,
        args: [...(launchOptions.args ?? []), ...server.browserArgs],
      }),
    { scope: 'worker' },
  ],
})

/** As between two homes, calls find no way but the server's relay. */
function liveFarAway(): void {
  const { RTCPeerConnection: Near } = window
  const far = { iceTransportPolicy: 'relay' } as const
  window.RTCPeerConnection = class extends Near {
    constructor(configuration?: RTCConfiguration) {
      super({ ...configuration, ...far })
    }
    override setConfiguration(configuration?: RTCConfiguration): void {
      super.setConfiguration({ ...configuration, ...far })
    }
  }
}

async function write(page: Page, text: string): Promise<void> {
  await page.getByLabel('Сообщение', { exact: true }).fill(text)
  await page.getByLabel('Сообщение', { exact: true }).press('Enter')
}

async function hearEachOther(pages: readonly Page[]): Promise<void> {
  await Promise.all(pages.map((page) => expect.poll(() => heard(page), { timeout: 30_000 }).toBeGreaterThan(0.03)))
}

test('a family with a server of its own writes, shows photos, calls, and has a group and a cabin', async ({
  browser,
  server,
}, { repeatEachIndex }) => {
  test.setTimeout(180_000)
  const anna = { name: `anna-${repeatEachIndex}`, password: 'secret' }
  const boris = { name: `boris-${repeatEachIndex}`, password: 'secret' }
  server.addPeople([anna, boris])
  const opens = async (person: typeof anna) => {
    const page = await openProfile(browser, `https://${familyDomain}`)
    await page.addInitScript(liveFarAway)
    await page.reload()
    await signInWithKeys(page, person)
    await giveEars(page)
    return page
  }
  const pages = await Promise.all([opens(anna), opens(boris)])
  const [her, his] = pages
  await her.getByRole('button', { name: 'Добавить контакт' }).click()
  await her.getByPlaceholder('адрес: имя@сервер').fill(boris.name)
  await her.getByPlaceholder('адрес: имя@сервер').press('Enter')
  await his.getByRole('button', { name: 'Принять' }).click()
  await her.getByRole('button', { name: boris.name }).first().click()
  await his.getByRole('button', { name: anna.name }).first().click()
  await write(her, 'Ужин в семь')
  await confirmDevices(her)
  await expect(his.getByRole('log').getByText('Ужин в семь')).toBeVisible()
  await attach(his, 'кухня.png', await his.screenshot(), 'image/png')
  await expect(her.getByRole('article').last().locator('img[src^="blob:"]')).toBeVisible()

  await her.getByRole('button', { name: 'Позвонить' }).click()
  await card(his).getByRole('button', { name: 'Ответить', exact: true }).click()
  await hearEachOther(pages)
  const newLines = pages.map((page) => page.waitForEvent('websocket'))
  await server.restartNginx()
  await Promise.all(newLines)
  await hearEachOther(pages)
  await card(her).getByRole('button', { name: 'Положить трубку' }).click()
  for (const page of pages) await expect(card(page)).toBeHidden()

  const group = `Дача ${anna.name}`
  for (const page of pages) {
    await enterGroup(page, group)
    await allowWhoeverComes(page)
  }
  await write(her, 'Кто едет?')
  await expect(his.getByRole('region', { name: group }).getByText('Кто едет?')).toBeVisible()

  for (const page of pages) await openSection(page)
  await createCabin(her, 'Кухня', [boris])
  await rowOf(his, 'Кухня').dblclick()
  await his.getByRole('button', { name: 'Открыть каюту', exact: true }).click()
  await expect(his.getByText('2 / 10 в голосе')).toBeVisible() // once he has allowed her
  await hearEachOther(pages)

  await her.reload()
  await her.getByRole('button', { name: boris.name }).first().click()
  const hisBrowser = his.context()
  await his.close()
  server.backUp()
  await write(her, 'Забери детей в пять')
  await expect(her.getByRole('article').last().getByRole('img', { name: 'На сервере' })).toBeVisible()
  await her.getByRole('button', { name: group }).first().click()
  await write(her, 'Захвати ключи')
  await expect(her.getByRole('region', { name: group }).getByText('Захвати ключи')).toBeVisible()
  await enterGroup(her, `Огород ${anna.name}`)
  const isBack = caughtUp(her)
  await server.bringBack() // that day is lost
  await isBack
  await her.getByRole('button', { name: 'Создать заново' }).click()
  await expect(her.getByText('1 в группе')).toBeVisible()
  await her.getByRole('button', { name: boris.name }).first().click()
  await write(her, 'И купи хлеб')

  const plainPage = await hisBrowser.newPage() // it reads everything back from the server
  await plainPage.goto(`https://${familyDomain}`)
  await plainPage.getByRole('button', { name: 'И купи хлеб' }).first().click()
  const log = plainPage.getByRole('log')
  await expect(log).toContainText(/Ужин в семь.*Забери детей в пять.*И купи хлеб/s)
  await expect(log.locator('img[src^="blob:"]').first()).toBeVisible()
  await plainPage.getByRole('button', { name: group }).first().click()
  await expect(plainPage.getByRole('region', { name: group })).toContainText(/Кто едет\?.*Захвати ключи/s)
})
