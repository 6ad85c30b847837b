import type { Locator, Page } from '@playwright/test'
import type { Space } from '../space/server'
import { clickTwice, middleOf, swipe, tap } from './support/fingers'
import { allowWhoeverComes, enterGroup } from './support/groups'
import { expect, type Someone, test } from './support/journey'
import type { RawClient } from './support/rawClient'
import { signIn, untilRemembered } from './support/signIn'

/** Writes texts that need no keys to be read. */
async function write(from: RawClient, to: string, texts: readonly string[]): Promise<void> {
  for (const [index, text] of texts.entries())
    from.send(
      `<message xmlns="jabber:client" type="chat" to="${to}" id="t${index}-${text.length}-${Date.now()}"><body>${text}</body></message>`,
    )
  await from.iq('get', '<query xmlns="jabber:iq:roster"/>') // the server has seen them all
}

const list = (page: Page) => page.getByRole('log', { name: 'Сообщения' })

/** Texts that the archive has from before, a time apart. `answers`: which of them answers which. */
async function recall(
  space: Space,
  from: Someone,
  to: Someone,
  texts: readonly string[],
  apart: number,
  answers: Record<number, number> = {},
): Promise<void> {
  for (const [n, text] of texts.entries()) {
    const stamp = new Date(Date.now() - (texts.length - n) * apart).toISOString()
    const attributes = `id="r${n}" from="${from.jid}/old" to="${to.jid}" stamp="${stamp}"`
    const reply = n in answers ? `<reply xmlns="urn:xmpp:reply:0" to="${to.jid}" id="r${answers[n]}"/>` : ''
    await space.control('recall', `<message type="chat" ${attributes}><body>${text}</body>${reply}</message>`)
  }
}

test('older history comes while scrolling up, and the text being read stays in its place', async ({
  people,
  space,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const words = Array.from(
    { length: 299 },
    (_, n) => `Запись номер ${n + 1}. ${'Длинная строка о погоде. '.repeat((n + 1) % 4)}`,
  )
  await recall(space, boris, anna, words, 60_000)
  const annasPhone = await anna.connects('phone')
  await write(annasPhone, boris.jid, ['Моё последнее слово'])

  const page = await anna.opens({ viewport: { width: 900, height: 700 } })
  await signIn(page, anna)
  await page.getByRole('button', { name: boris.name }).click()
  await expect(list(page).getByText('Моё последнее слово')).toBeInViewport()

  let inView = 'Моё последнее слово'
  while (!(await list(page).getByText('Начало переписки').isVisible())) {
    // Half a screen up, then wait until whatever that brings is there.
    const moved = await list(page).evaluate(async (area) => {
      const top = area.getBoundingClientRect().top
      area.scrollTop -= area.clientHeight / 2
      // A block that is skipped keeps its last height, whatever came into it: its rows may seem to lie in the view.
      const rows = [...area.querySelectorAll('[data-msg-key]')].filter((each) =>
        each.checkVisibility({ contentVisibilityAuto: true }),
      )
      const row = rows.find((each) => each.getBoundingClientRect().bottom > top + 12)! // the text being read
      const before = row.getBoundingClientRect().top
      const settled = () => !document.querySelector('.msgs-archive .ui-spinner')
      for (let calm = 0; calm < 3; calm = settled() ? calm + 1 : 0) await new Promise(requestAnimationFrame)
      return { text: row.textContent, by: row.getBoundingClientRect().top - before }
    })
    expect(Math.abs(moved.by), `"${moved.text}" moved`).toBeLessThanOrEqual(2)
    inView = moved.text
  }
  expect(inView).toContain('Запись номер')
  await expect(list(page).getByText('Запись номер 1.', { exact: false }).first()).toBeVisible()
})

test('a search in a chat goes on into older pages, and the link that it finds can be pressed', async ({
  people,
  space,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const address = 'https://kavinta.test/dacha'
  const talk = Array.from({ length: 110 }, (_, n) => `Погода на день ${n}`)
  await recall(space, boris, anna, [`Вот адрес дачи: ${address}`, ...talk], 24 * 3_600_000)
  const page = await anna.opens()
  await signIn(page, anna)
  await page.getByRole('button', { name: boris.name }).click()
  await page.getByRole('button', { name: 'Поиск по сообщениям' }).click()
  const search = page.getByRole('search')
  await search.getByRole('searchbox').fill('дач')
  const link = list(page).getByRole('link', { name: address })
  await expect(link).toBeInViewport()
  await expect(search.getByText('1/1')).toBeVisible()
  const [opened] = await Promise.all([page.waitForEvent('popup'), link.click()])
  expect(opened.url()).toBe(address)
  await opened.close()

  await search.getByRole('searchbox').fill('велосипед')
  await expect(search.getByText('0', { exact: true })).toBeVisible()

  // Whoever has found it closes the search to read on from there.
  await search.getByRole('searchbox').fill('на день 5')
  await expect(search.getByText('1/11')).toBeVisible()
  for (const place of ['2/11', '3/11', '4/11']) {
    await page.keyboard.press('Enter')
    await expect(search.getByText(place)).toBeVisible()
  }
  await page.keyboard.press('Escape')
  await expect(search).toBeHidden()
  await expect(list(page).getByText('Погода на день 52', { exact: true })).toBeInViewport()

  // By its key, too: the word isn't for the friend.
  for (const word of ['day', 'week']) {
    await page.keyboard.press('Control+f')
    await page.keyboard.type(word)
    await expect(search.getByRole('searchbox')).toHaveValue(word)
    await page.getByRole('textbox', { name: 'Сообщение', exact: true }).click()
  }
})

test('before the oldest find a search goes on to older ones, and pages that come leave the reader at his', async ({
  people,
  space,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const texts = Array.from({ length: 150 }, (_, n) => (n % 40 === 25 ? `Ключ у соседки ${n}` : `Погода на день ${n}`))
  await recall(space, boris, anna, texts, 24 * 3_600_000)
  const page = await anna.opens()
  await signIn(page, anna)
  await page.getByRole('button', { name: boris.name }).click()
  await page.getByRole('button', { name: 'Поиск по сообщениям' }).click()
  const search = page.getByRole('search')
  const found = (place: string) => expect(search.getByRole('status')).toHaveText(place)
  const key = (n: number) => list(page).getByText(`Ключ у соседки ${n}`, { exact: true })
  const field = search.getByRole('searchbox')
  await field.fill('ключ')
  await found('1/1+')
  await search.getByRole('button', { name: 'Предыдущее' }).click()
  await expect(key(105)).toBeInViewport()
  await found('1/2+')
  await field.press('Enter')
  await expect(key(145)).toBeInViewport()

  // By hand, too, one gets to older pages.
  await list(page).hover()
  await expect(async () => {
    await page.mouse.wheel(0, -2000)
    await expect(search.getByRole('status')).toHaveText('3/3+', { timeout: 300 })
  }).toPass()
  await expect(key(145)).not.toBeInViewport()

  await field.press('Shift+Enter')
  await field.press('Shift+Enter')
  await expect(key(65)).toBeInViewport()
  await field.press('Shift+Enter')
  await expect(key(25)).toBeInViewport()
  await found('1/4')
  await field.press('Shift+Enter')
  await found('4/4')
})

/** The archive tells whole seconds. */
async function nextSecond(): Promise<void> {
  const second = () => Math.floor(Date.now() / 1000)
  await expect.poll(second).toBeGreaterThan(second())
}

test('photos that open late push away nothing that one scrolled to, and each leads to the next', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const phone = { viewport: { width: 390, height: 844 }, hasTouch: true }
  const [here, there] = await Promise.all([anna.opens(), boris.opens(phone)])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await here.getByRole('button', { name: boris.name }).click()
  const photo = await here.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 800, height: 1200 })
    return canvas.toDataURL('image/png').split(',')[1]!
  })
  const photos = ['раз', 'два', 'три'].map((name) => ({
    name: `${name}.png`,
    mimeType: 'image/png',
    buffer: Buffer.from(photo, 'base64'),
  }))
  await here.locator('input[type=file]').setInputFiles(photos)
  // He is there before them. Else he would begin at the first one, and the last might stay below the view, unread.
  await there.getByRole('button', { name: anna.name }).click()
  await here.getByRole('button', { name: 'Отправить', exact: true }).click()
  const shown = list(there).locator('.msg-image img')
  await expect(shown).toHaveCount(3)
  const texts = Array.from({ length: 30 }, (_, n) => `Запись ${n + 1}`)
  await write(await anna.connects('phone'), boris.jid, texts)
  await expect(list(there).getByText('Запись 30', { exact: true })).toBeVisible()
  await untilRemembered(there)

  let open = () => {}
  const opened = new Promise<void>((resolve) => (open = resolve))
  await there.route('**/file_share/**', (route) => opened.then(() => route.continue()))
  await there.reload()
  await there.getByRole('button', { name: anna.name }).click()
  await expect(list(there).getByText('Запись 30', { exact: true })).toBeInViewport()
  await list(there).hover()
  await there.mouse.wheel(0, -10_000)
  await expect(list(there).getByText('Начало переписки')).toBeInViewport()
  const read = list(there).getByText('Запись 3', { exact: true })
  const height = async () => (await read.boundingBox())!.y
  const before = await height()
  open()
  await expect(shown).toHaveCount(3)
  await expect.poll(height).toBeCloseTo(before, -1)

  await tap(there, list(there).getByAltText(/раз/))
  const viewed = (name: RegExp) => there.getByRole('dialog', { name: 'Просмотр' }).getByAltText(name)
  await expect(viewed(/раз/)).toBeVisible()
  await swipe(there, viewed(/раз/), [-150, 10])
  await expect(viewed(/два/)).toBeVisible()
  await there.keyboard.press('ArrowRight')
  await expect(viewed(/три/)).toBeVisible()
  await swipe(there, viewed(/три/), [150, 10])
  await expect(viewed(/два/)).toBeVisible()
  await there.keyboard.press('Escape')
  await expect(list(there).getByAltText(/два/)).toBeInViewport()

  // New ones have no height at first: what they push out of the view hasn't been seen.
  await there.getByRole('button', { name: 'Назад' }).first().click()
  await here.locator('input[type=file]').setInputFiles(photos)
  await here.getByRole('button', { name: 'Отправить', exact: true }).click()
  const row = there.getByRole('button', { name: anna.name }).first()
  await row.getByLabel('непрочитанных: 3').click()
  await expect(there.getByLabel(/В конец диалога, непрочитанных: [12]$/)).toBeVisible()
  await there.getByRole('button', { name: 'Назад' }).first().click()
  await expect(row.getByLabel(/непрочитанных: [12]$/)).toBeVisible()

  // Nor does a thumb that rests there while they come take one past them.
  await row.click()
  await there.getByLabel(/В конец диалога/).click()
  await there.getByRole('button', { name: 'Назад' }).first().click()
  let come = () => {}
  const slowLine = new Promise<void>((resolve) => (come = resolve))
  await there.route('**/file_share/**', (route) => slowLine.then(() => route.continue()))
  await here.locator('input[type=file]').setInputFiles(photos)
  await here.getByRole('button', { name: 'Отправить', exact: true }).click()
  await row.getByLabel('непрочитанных: 3').click()
  await tap(there, list(there).getByText('Непрочитанные'))
  come()
  await expect(there.getByLabel(/В конец диалога, непрочитанных: 3$/)).toBeVisible()
})

test('after a phone was turned and back, the next text is in view', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const page = await anna.opens({ viewport: { width: 390, height: 844 } })
  const there = await boris.connects()
  const texts = Array.from({ length: 40 }, (_, n) => `${n}. ${'Длинная строка о погоде. '.repeat(1 + (n % 5))}`)
  await write(there, anna.jid, texts)
  await nextSecond() // what was said in the one in which somebody signs in counts as new
  await signIn(page, anna)
  await page.getByRole('button', { name: boris.name }).click()
  await write(there, anna.jid, ['До поворота'])
  await expect(list(page).getByText('До поворота')).toBeInViewport()
  for (const text of ['Боком', 'Прямо', 'Снова боком']) {
    const { width, height } = page.viewportSize()!
    await page.setViewportSize({ width: height, height: width })
    await expect(
      list(page)
        .getByText(/До поворота|Боком|Прямо/)
        .last(),
    ).toBeInViewport()
    await write(there, anna.jid, [text])
    await expect(list(page).getByText(text, { exact: true })).toBeInViewport()
  }
})

test('what comes while one writes and corrects a long text is in view', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const page = await anna.opens({ viewport: { width: 390, height: 844 } })
  await signIn(page, anna)
  const there = await boris.connects()
  await page.getByRole('button', { name: boris.name }).click()
  const texts = Array.from({ length: 40 }, (_, n) => `Смета ${n + 1}`)
  await write(there, anna.jid, texts)
  await expect(list(page).getByText('Смета 40', { exact: true })).toBeInViewport()
  await page.getByLabel('Сообщение', { exact: true }).pressSequentially('Отправляю смету начальнику. '.repeat(6))
  for (let time = 0; time < 3; time++) await page.keyboard.press('Backspace')
  await expect(list(page).getByText('Смета 40', { exact: true })).toBeInViewport()
  await write(there, anna.jid, ['Стойте'])
  await expect(list(page).getByText('Стойте', { exact: true })).toBeInViewport()
})

test('whoever marks words with the mouse while a text comes marks only those, then sees it', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const page = await anna.opens({ viewport: { width: 1200, height: 700 } })
  await signIn(page, anna)
  const there = await boris.connects()
  const row = page.getByRole('button', { name: boris.name }).first()
  await row.click()
  await write(there, anna.jid, ['8 812 555 01 02'])
  const number = list(page).getByText('8 812 555 01 02', { exact: true })
  const [x, y] = await middleOf(number)
  const { width } = (await number.boundingBox())!
  await page.mouse.move(x - width / 2 + 1, y)
  await page.mouse.down()
  await page.mouse.move(x, y, { steps: 3 })
  await write(there, anna.jid, ['Спросите Олега'])
  await expect(row).toContainText('Спросите Олега')
  await page.mouse.move(x + width / 2 + 2, y, { steps: 3 })
  await page.mouse.up()
  expect(await page.evaluate(() => String(getSelection()))).toBe('8 812 555 01 02')
  await page.keyboard.press('Control+c')
  await expect(list(page).getByText('Спросите Олега')).toBeInViewport()
  await expect(row.getByLabel(/непрочитанных/)).toBeHidden()
})

test('a chat opens at its first unread message, and goes on from there', async ({ people }) => {
  const [anna, boris, vera] = await people('anna', 'boris', 'vera')
  const page = await anna.opens({ viewport: { width: 1200, height: 700 } })
  await signIn(page, anna)
  await page.getByRole('button', { name: vera.name }).click()
  const there = await boris.connects()
  await write(there, anna.jid, ['раз', 'два', 'три'])
  const row = page.getByRole('button', { name: boris.name })
  await expect(row).toContainText('три')
  await expect(row.getByLabel('непрочитанных: 3')).toBeVisible()

  await row.click()
  await expect(list(page).getByText('Непрочитанные')).toBeInViewport()
  await expect(list(page)).toContainText(/Непрочитанные.*раз.*два.*три/s)
  await expect(row.getByLabel(/непрочитанных/)).toHaveCount(0)

  await list(page).click({ position: { x: 9, y: 9 } }) // a hand that rests there doesn't leave the end
  await write(
    there,
    anna.jid,
    Array.from({ length: 30 }, (_, i) => `ещё ${i + 1}`),
  )
  await expect(list(page).getByText('ещё 30', { exact: true })).toBeInViewport()
})

/** Puts a phone away, or takes it out. */
const pocket = (page: Page, isAway: boolean) =>
  page.evaluate((is) => {
    Object.defineProperty(document, 'hidden', { configurable: true, value: is })
    Object.defineProperty(document, 'visibilityState', { configurable: true, value: is ? 'hidden' : 'visible' })
    document.hasFocus = () => !is
    document.dispatchEvent(new Event('visibilitychange', { bubbles: true }))
  }, isAway)

test('whoever takes the phone out of the pocket reads on where he was', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const page = await anna.opens({ viewport: { width: 390, height: 844 } })
  const there = await boris.connects()
  await signIn(page, anna)
  await write(there, anna.jid, ['До вечера'])
  await page.getByRole('button', { name: boris.name }).click()
  await expect(list(page).getByText('До вечера')).toBeInViewport()
  await pocket(page, true)
  const texts = Array.from({ length: 30 }, (_, n) => `Вечер ${n + 1}`)
  await write(there, anna.jid, texts)
  await expect(list(page).getByText('Вечер 30', { exact: true })).toBeVisible()
  await pocket(page, false)
  await expect(page.locator('.msgs-unread + .msg')).toContainText('Вечер 1')
  await expect(list(page).getByText('Непрочитанные')).toBeInViewport()
  await expect(list(page).getByText('Вечер 1', { exact: true })).toBeInViewport()

  // Called away, he finds the rest where he stopped.
  const row = page.getByRole('button', { name: boris.name }).first()
  await expect(page.getByLabel(/В конец диалога, непрочитанных: 1?\d$/)).toBeVisible()
  await page.getByRole('button', { name: 'Назад' }).first().click()
  await expect(row.getByLabel(/непрочитанных: 1?\d$/)).toBeVisible()
  await row.click()
  await expect(list(page).getByText('Непрочитанные')).toBeInViewport()
  await expect(page.locator('.msgs-unread + .msg')).toContainText(/Вечер [12]\d/)
})

test('whoever comes back presses what he saw there, and is led to what he has missed only then', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const page = await anna.opens({ viewport: { width: 390, height: 844 } })
  const there = await boris.connects()
  await page.clock.install()
  await signIn(page, anna)
  await write(there, anna.jid, ['До вечера'])
  await page.getByRole('button', { name: boris.name }).click()
  await expect(list(page).getByText('До вечера')).toBeInViewport()
  const click = async (target: Locator) => {
    await page.mouse.move(...(await middleOf(target)), { steps: 5 })
    await page.mouse.down()
    await page.mouse.up()
  }
  for (const [day, press] of [
    ['Среда', (target: Locator) => tap(page, target)],
    ['Четверг', click],
  ] as const) {
    await page.waitForTimeout(1000) // else the leap would carry the last press with it, and nobody be away
    await page.clock.fastForward(125_000)
    const texts = Array.from({ length: 30 }, (_, n) => `${day} ${n + 1}`)
    const address = `https://kavinta.test/${day.length}`
    await write(there, anna.jid, [...texts, address])
    const link = list(page).getByRole('link', { name: address })
    await expect(link).toBeInViewport()
    await page.waitForTimeout(600) // what has just come takes no press
    const [opened] = await Promise.all([page.waitForEvent('popup'), press(link)])
    await opened.close()
    await expect(page.locator('.msgs-unread + .msg')).toContainText(`${day} 1`)
    await expect(list(page).getByText(`${day} 1`, { exact: true })).toBeInViewport()
    await page.getByRole('button', { name: /^В конец диалога, непрочитанных/ }).click()
    await expect(link).toBeInViewport()
  }
})

for (const [way, came, left] of [
  ['opens his group right after the start', 45, /: 3\d$/],
  ['takes the phone with his group out of the pocket', 45, /: 3\d$/],
  ['sits before his group as the line comes back', 15, /: [3-9]$/],
  ['turns the wheel as the line comes back', 45, /: 3\d$/],
] as const)
  test(`whoever ${way} has read only what he saw of what came meanwhile`, async ({ people, space }) => {
    const [anna, boris] = await people('anna', 'boris')
    const page = await anna.opens({ viewport: { width: 390, height: 560 } })
    await signIn(page, anna)
    const name = `Поездка ${anna.name}`
    await allowWhoeverComes(page)
    await enterGroup(page, name)
    const there = await boris.connects()
    const room = `поездка-${anna.jid.replace('@', '@groups.')}`
    there.send(
      `<presence xmlns="jabber:client" to="${room}/boris"><x xmlns="http://jabber.org/protocol/muc"/></presence>`,
    )
    await there.receives(/<subject/)
    const say = async (text: string) => {
      there.send(
        `<message xmlns="jabber:client" type="groupchat" to="${room}" id="${text}"><body>${text}</body></message>`,
      )
      await there.receives(new RegExp(`>${text}</body>`))
    }
    await say('Едем')
    await expect(list(page).getByText('Едем')).toBeInViewport()
    await there.receives(/<displayed/)
    await untilRemembered(page)
    await nextSecond()

    const isStart = way.startsWith('opens')
    const address = page.url()
    const row = page.locator('.chat-row', { has: page.getByText(name, { exact: true }) })
    if (isStart) await page.goto('about:blank')
    else {
      if (way.startsWith('takes')) await pocket(page, true)
      await page.context().setOffline(true)
      await space.control('kick', anna.jid) // as the server does after a minute
    }
    for (let n = 1; n <= came; n++) await say(`Еду ${n}.`)
    if (isStart) {
      await page.goto(address)
      await row.click()
    } else {
      await page.context().setOffline(false)
      if (way.startsWith('takes')) await pocket(page, false)
      if (way.startsWith('turns')) {
        await page.mouse.move(200, 300)
        await expect(list(page).getByText('Еду 45.')).toBeVisible()
        await page.mouse.wheel(0, -100)
      }
    }
    await expect(page.locator('.msgs-unread + .msg')).toContainText('Еду 1.')
    await expect(list(page).getByText('Еду 1.')).toBeInViewport()
    await expect(page.getByRole('button', { name: 'В конец диалога' })).toHaveAccessibleName(left)
    await page.getByRole('button', { name: 'Назад' }).first().click()
    await expect(row.getByLabel(left)).toBeVisible()
  })

for (const [what, leaveOff] of [
  [
    'answers',
    async (page: Page) => {
      await page.getByLabel('Сообщение', { exact: true }).fill('Новость 61?')
      await page.getByRole('button', { name: 'Отправить' }).click()
      await page.getByRole('button', { name: 'Готово' }).click() // he has no keys yet
    },
  ],
  [
    'looks for something',
    async (page: Page) => {
      await page.getByRole('button', { name: 'Поиск по сообщениям' }).click()
      await page.getByRole('search').getByRole('searchbox').fill('Новость 60')
    },
  ],
] as const)
  test(`whoever ${what} in the middle of reading goes on there the next time, until he has seen the rest`, async ({
    people,
  }) => {
    const [anna, boris, vera] = await people('anna', 'boris', 'vera')
    const page = await anna.opens({ viewport: { width: 1200, height: 700 } })
    await signIn(page, anna)
    const texts = Array.from({ length: 60 }, (_, n) => `Новость ${n + 1}`)
    const there = await boris.connects()
    await write(there, anna.jid, texts.slice(0, 30))
    await nextSecond()
    await write(there, anna.jid, texts.slice(30))
    const row = page.getByRole('button', { name: boris.name })
    const other = page.getByRole('button', { name: vera.name })
    const line = list(page).getByText('Непрочитанные')
    const last = list(page).getByText('Новость 60', { exact: true })
    await row.getByLabel('непрочитанных: 60').click()
    await expect(line).toBeInViewport()
    await leaveOff(page)
    await expect(last).toBeInViewport()
    await expect(row.getByLabel(/непрочитанных/)).toHaveCount(0)
    await other.click()

    await page.reload() // as a phone does to a page that it had put away
    await row.click()
    await expect(line).toBeInViewport()
    await expect(page.locator('.msgs-unread + .msg')).toContainText(/Новость [1-3]\d/)
    await page.getByRole('button', { name: 'В конец диалога' }).click()
    await expect(last).toBeInViewport()
    await other.click()
    await row.click()
    await expect(last).toBeInViewport()
  })

test('a chat that is opened before the archive has told what came goes to where that begins', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const page = await boris.opens({ viewport: { width: 390, height: 844 } })
  let waiting: (() => void)[] | undefined
  await page.routeWebSocket(/xmpp-websocket/, (line) => {
    const server = line.connectToServer()
    server.onMessage((stanza) => {
      if (waiting?.length || (waiting && String(stanza).includes('urn:xmpp:mam:2')))
        waiting.push(() => line.send(stanza))
      else line.send(stanza)
    })
  })
  await page.reload()
  await signIn(page, boris)
  const there = await anna.connects()
  await write(there, boris.jid, ['До завтра'])
  const row = page.getByRole('button', { name: anna.name })
  await row.click()
  await expect(list(page).getByText('До завтра')).toBeInViewport()
  await untilRemembered(page)
  const address = page.url()
  await page.goto('about:blank')
  // With the one before, and perhaps the mark that it was read, they fill a page of the archive.
  const texts = Array.from({ length: 38 }, (_, n) => `Утро ${n + 1}`)
  await write(there, boris.jid, texts)

  waiting = []
  await page.goto(address)
  await row.click()
  await expect(list(page)).toBeVisible()
  await expect.poll(() => waiting?.length).toBeGreaterThan(0)
  for (const send of waiting.splice(0)) send()
  waiting = undefined
  await expect(page.locator('.msgs-unread + .msg')).toContainText('Утро 1')
  await expect(list(page).getByText('Непрочитанные')).toBeInViewport()
  await expect(list(page).getByText('До завтра')).toBeVisible()
})

test('a quote leads to its message however far up that is, and a button leads back', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const page = await anna.opens({ viewport: { width: 1200, height: 700 } })
  await signIn(page, anna)
  const row = page.getByRole('button', { name: boris.name })
  await expect(row).toBeVisible()
  const there = await boris.connects()
  const say = (id: string, body: string, quoted?: string) =>
    there.send(
      `<message xmlns="jabber:client" type="chat" to="${anna.jid}" id="${id}"><body>${body}</body>${quoted ? `<reply xmlns="urn:xmpp:reply:0" id="${quoted}"/>` : ''}</message>`,
    )
  for (let n = 100; n < 170; n++) say(`n${n}`, `Запись ${n}. ${'Длинная строка о погоде. '.repeat(n % 9)}`)
  say('q1', 'О давнем', 'n105')
  say('q2', 'О недавнем', 'n145')
  await expect(row).toContainText('О недавнем', { timeout: 60_000 })

  await row.click()
  await page.getByRole('button', { name: 'Избранное' }).click()
  await row.click() // only the newest rows are drawn now
  for (const n of [145, 105]) {
    await page.getByTitle('Перейти к сообщению').getByText(`Запись ${n}.`).click()
    await expect(page.locator(`[data-msg-id="n${n}"]`)).toBeInViewport({ ratio: 1 })
    await page.getByRole('button', { name: 'В конец диалога' }).click()
    await expect(list(page).getByText('О недавнем')).toBeInViewport()
  }
})

test('an answer shows what it answers though the page has only the newest texts, and a press leads there', async ({
  people,
  space,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const texts = Array.from({ length: 260 }, (_, n) => `Погода на день ${n}`)
  await recall(space, boris, anna, [...texts, 'О давнем', 'О недавнем'], 24 * 3_600_000, { 260: 7, 261: 190 })
  const page = await anna.opens({ viewport: { width: 1200, height: 700 } })
  await signIn(page, anna)
  await page.getByRole('button', { name: boris.name }).click()
  const quotes = page.getByTitle('Перейти к сообщению')
  await expect(quotes.last()).toContainText('Погода на день 190')
  await expect(list(page).getByText('О недавнем')).toBeInViewport({ ratio: 1 })

  await expect(quotes.first()).toContainText('…')
  await clickTwice(page, quotes.first())
  await expect(page.locator('[data-msg-id="r7"]')).toBeInViewport({ ratio: 1 })
})

test('what was deleted or cleared here stays away, though the server still has it', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const there = await boris.connects()
  await write(there, anna.jid, ['нужное', 'лишнее'])
  const page = await anna.opens()
  await signIn(page, anna)
  const row = page.getByRole('button', { name: boris.name })
  await row.click()
  await list(page).getByText('лишнее').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Удалить у меня' }).click()
  await page.getByRole('button', { name: 'Удалить', exact: true }).click()
  await expect(list(page).getByText('лишнее')).toBeHidden()

  await page.reload()
  await row.click()
  await expect(list(page)).toContainText(/Начало переписки.*нужное/s)
  await expect(page.getByText('лишнее')).toBeHidden()
  await row.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Очистить историю (у меня)' }).click()
  await page.getByRole('button', { name: 'Очистить', exact: true }).click()
  await expect(list(page)).toContainText('Нет сообщений')

  await page.reload()
  await row.click()
  await expect(list(page)).toHaveText('Нет сообщений – напишите первым')
})
