import type { Page } from '@playwright/test'
import { domain } from '../space/server'
import type { Desk } from './desk'
import { makeFriend } from './friends'
import { ratioRow, type Row } from './row'

const RUNS = 7

async function openGroup(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'Меню: новый разговор, группа, архив' }).click()
  await page.getByRole('menuitem', { name: 'Создать канал или чат' }).click()
  await page.getByPlaceholder('Название группы').fill(name)
  await page.getByRole('button', { name: 'Создать', exact: true }).click()
  await page.getByRole('region', { name }).waitFor()
}

/** From Enter until the encrypted text is written to the socket. */
async function sendTime(page: Page, text: string): Promise<number> {
  const field = page.getByRole('textbox', { name: 'Сообщение' })
  await field.fill(text)
  await page.evaluate(() => Object.assign(window, { sentAt: 0, enterAt: 0 }))
  await field.press('Enter')
  return page.evaluate(async () => {
    const times = window as unknown as { sentAt: number; enterAt: number }
    while (!times.sentAt) await new Promise((resolve) => setTimeout(resolve, 5))
    return times.sentAt - times.enterAt
  })
}

/** Writes to a large group, and to a small one. */
export async function bigGroup(desk: Desk): Promise<Row[]> {
  const people = Array.from({ length: 6 }, (_, n) => ({ name: `member${n}`, password: 'secret' }))
  await desk.space.addPeople([...people, desk.anna])
  const groups = { большая: people.slice(1), малая: people.slice(0, 1) }
  const { page, close } = await desk.open(desk.folderWith({}))
  await page.locator('.boot-cover').waitFor({ state: 'detached', timeout: 60_000 })
  await page.evaluate(() => {
    const times = Object.assign(window, { sentAt: 0, enterAt: 0 })
    const send = Object.getOwnPropertyDescriptor(WebSocket.prototype, 'send')!.value as WebSocket['send']
    WebSocket.prototype.send = function (data) {
      if (typeof data === 'string' && data.includes('groupchat') && data.includes('<payload'))
        times.sentAt ||= performance.now()
      send.call(this, data)
    }
    addEventListener('keydown', ({ key }) => key === 'Enter' && (times.enterAt = performance.now()), true)
  })
  const times: Record<string, number[]> = {}
  for (const [name, members] of Object.entries(groups)) {
    await openGroup(page, name)
    for (const person of members) {
      const friend = await makeFriend(desk.space, person, members.length === 1 ? 2 : 10)
      friend.raw.send(
        `<presence xmlns="jabber:client" to="${name}@groups.${domain}/${person.name}"><x xmlns="http://jabber.org/protocol/muc"/></presence>`,
      )
    }
    const approve = page.getByRole('button', { name: 'Разрешить всем' })
    await page.addLocatorHandler(approve, (button) => button.click())
    await approve.click()
    await sendTime(page, 'Всем привет') // the first one starts the sessions
    times[name] = []
    for (let run = 0; run < RUNS; run++) times[name].push(await sendTime(page, `Новость ${run}`))
  }
  await close()
  return [
    ratioRow(
      {
        what: 'writes to a group whose members have 50 devices',
        beside: 'a group with 2 devices',
        unit: 'ms',
        most: 3,
      },
      times.большая!,
      times.малая!,
    ),
  ]
}
