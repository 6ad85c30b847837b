import { expect, test } from './support/journey'
import { signIn, untilRemembered } from './support/signIn'

test('the title bar names the space, and hides and shows the parts of the window', async ({ people }) => {
  const [anna] = await people('anna', 'boris')
  const { page } = await anna.opensDesktop({ viewport: { width: 1280, height: 800 } })
  await signIn(page, anna)
  await expect(page.getByTitle('kavinta.test · Шаттл')).toHaveText('kavinta.test')

  const vpn = page.getByRole('button', { name: 'ВПН', exact: true })
  await expect(vpn).toBeVisible()
  await page.getByRole('button', { name: 'Скрыть разделы' }).click()
  await expect(vpn).toBeHidden()
  await page.getByRole('button', { name: 'Показать разделы' }).click()

  const search = page.getByRole('searchbox')
  await page.getByRole('button', { name: 'Скрыть список чатов' }).click()
  await expect(search).toBeHidden()
  await page.getByRole('button', { name: 'Показать список чатов' }).click()
  await expect(search).toBeVisible()

  await expect(page.getByRole('button', { name: 'Партнёр' })).toBeVisible()
  await page.getByRole('button', { name: 'Скрыть разделы' }).click()
  await page.setViewportSize({ width: 600, height: 800 })
  await page.getByRole('button', { name: 'Показать разделы' }).click()
  await expect(vpn).toBeHidden()
  const more = page.getByRole('button', { name: 'Другие разделы' })
  await more.click()
  await more.click()
  await expect(page.getByRole('menu')).toBeHidden()
  await more.click()
  await page.getByRole('menuitem', { name: 'ВПН' }).click()
  await expect(page.getByRole('heading', { name: 'ВПН' })).toBeVisible()
})

test('a code file that does not come leaves a restart, and the journal above it', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  await signIn(page, anna)
  await untilRemembered(page)
  await page.route('**/MainWindow-*.js', (route) => route.abort())
  await page.reload()
  await expect(page.getByRole('heading', { name: 'Что-то пошло не так' })).toBeVisible()
  expect(await page.evaluate(() => localStorage.getItem('tc_last_error'))).toContain('MainWindow')

  await page.getByRole('button', { name: 'Отправить разработчикам' }).click()
  await expect(page.getByText('Спасибо Вам 🪐')).toBeVisible()
  await page.getByRole('button', { name: 'Журнал ошибок' }).click()
  const failures = page.getByRole('listitem').filter({ hasText: 'Произошла ошибка приложения.' })
  await expect(failures.first()).toContainText('Приложение')
  await expect(page.getByRole('button', { name: 'Закрыть журнал' })).toBeFocused()
  await page.keyboard.press('Enter')

  await page.unrouteAll()
  await page.getByRole('button', { name: 'Перезапустить' }).click()
  await expect(page.getByRole('button', { name: 'Избранное' })).toBeVisible()
})

test("the browser's back button closes one thing after the other, and not the page", async ({
  people,
  pageAddress,
}) => {
  const [anna] = await people('anna')
  const page = await anna.opens({ viewport: { width: 390, height: 844 } })
  await signIn(page, anna)
  await untilRemembered(page)
  await page.goto('about:blank') // a fresh visit, with another page before it
  await page.goto(pageAddress)
  await page.getByRole('button', { name: 'Сервисы' }).click()
  await page.getByRole('button', { name: 'ВПН' }).click()
  await expect(page.getByRole('heading', { name: 'ВПН' })).toBeFocused()
  await page.goBack()
  await page.getByRole('button', { name: 'Что здесь' }).click()
  await page.goBack()
  await expect(page.getByText('Всё, кроме Паспорта')).toBeHidden()
  await expect(page.getByRole('heading', { name: 'Сервисы' })).toBeVisible()
  await page.goBack()
  await expect(page.getByRole('button', { name: 'Избранное' })).toBeVisible()
})

test('a click on a notification opens its chat from any screen', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const { page, shell } = await anna.opensDesktop()
  await signIn(page, anna)
  await page.getByRole('button', { name: /паспорт/i }).click()
  await expect(page.getByRole('button', { name: boris.name })).toBeVisible()
  shell.tell('notifyClick', { peerJid: 'masha@kavinta.test' }) // left from whoever was signed in before
  shell.tell('notifyClick', { peerJid: boris.jid })
  await expect(page.getByRole('region', { name: boris.name })).toBeVisible()
  await expect(page.getByText('masha')).toHaveCount(0)
})

test('what was written last is on disk when the shell quits', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const { page, shell } = await anna.opensDesktop()
  await signIn(page, anna)
  const other = await boris.connects()
  await page.getByRole('button', { name: boris.name }).click()
  other.send(`<message xmlns="jabber:client" type="chat" to="${anna.jid}"><body>Последнее слово</body></message>`)
  await expect(page.getByText('Последнее слово').last()).toBeVisible()
  await shell.flush()
  const written = shell.calls.filter(({ member }) => member === 'historyPut')
  expect(JSON.stringify(written)).toContain('Последнее слово')
  const lines = shell.calls.filter(({ member }) => member === 'logWrite')
  expect(JSON.stringify(lines)).toContain('дозапись перед выходом завершена')
})

test('what a stranger wrote is still there, and unread, after every restart', async ({ people }) => {
  const [anna] = await people('anna')
  const [vera] = await people('vera')
  const { page, shell } = await anna.opensDesktop()
  await signIn(page, anna)
  const other = await vera.connects()
  other.send(`<message xmlns="jabber:client" type="chat" to="${anna.jid}"><body>Мы не знакомы</body></message>`)
  const called = (member: string, text: string) =>
    shell.calls.filter((call) => call.member === member && JSON.stringify(call.args).includes(text)).length
  const row = page.getByRole('button', { name: vera.name })
  await expect.poll(() => called('historyPut', 'Мы не знакомы')).toBeGreaterThan(0)
  for (const run of [1, 2, 3]) {
    await expect(row.getByLabel('непрочитанных: 1')).toBeVisible()
    await expect.poll(() => called('logWrite', 'MAM_CATCHUP_DONE')).toBeGreaterThanOrEqual(run) // from then on the archive is silent
    await page.reload()
  }
  await expect(row).toContainText('Мы не знакомы')
})

test('a message counts as read only once the user looks at it', async ({ people, space }) => {
  const [anna, boris] = await people('anna', 'boris')
  const { page, shell } = await anna.opensDesktop()
  await signIn(page, anna)
  const other = await boris.connects()
  await page.getByRole('button', { name: boris.name }).click()

  await page.getByRole('button', { name: 'В трей' }).last().click()
  other.send(
    `<message xmlns="jabber:client" type="chat" id="unseen" to="${anna.jid}"><body>Ты здесь?</body><markable xmlns="urn:xmpp:chat-markers:0"/></message>`,
  )
  await expect(page.getByRole('button', { name: 'Чаты, непрочитанных: 1' })).toBeVisible()

  // Coming online again is no look either.
  const caughtUp = () => shell.calls.filter(({ args }) => String(args[0]).includes('MAM_CATCHUP_DONE')).length
  await expect.poll(caughtUp).toBeGreaterThan(0)
  const before = caughtUp()
  await space.control('kick', anna.jid)
  await expect.poll(caughtUp).toBeGreaterThan(before)
  await expect(page.getByRole('button', { name: 'Чаты, непрочитанных: 1' })).toBeVisible()
  expect(other.received.join()).not.toContain('<displayed')

  await page.getByRole('button', { name: 'Окно в трее' }).click()
  await other.receives(/<displayed [^>]*id=['"]unseen/)
  await expect(page.getByRole('button', { name: 'Чаты', exact: true })).toBeVisible()
})

test('what opens while a part of the page fills the screen can be seen and pressed', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens({ viewport: { width: 390, height: 844 } })
  await signIn(page, anna)
  await page.getByRole('button', { name: 'Сервисы' }).click()
  await page.getByRole('heading', { name: 'Сервисы' }).waitFor()
  await page.evaluate(() => {
    const stage = document.body.appendChild(document.createElement('div'))
    stage.textContent = 'Сцена'
    stage.style.cssText = 'position: fixed; inset: 0; z-index: 99; background: black'
    stage.addEventListener('click', () => void stage.requestFullscreen(), { once: true })
  })
  await page.getByText('Сцена').click()
  await expect.poll(() => page.evaluate(() => document.fullscreenElement?.textContent)).toContain('Сцена')
  await page.evaluate(() => alert('Вам пишут'))
  await page.getByRole('button', { name: 'Закрыть уведомление' }).click()
  await page.getByRole('button', { name: 'Что здесь' }).evaluate((button) => (button as HTMLElement).click())
  const help = page.getByText('Всё, кроме Паспорта')
  await help.click()
  await page.evaluate(() => document.exitFullscreen())
  await page.getByText('Сцена').evaluate((stage) => stage.remove())
  await help.click()
  await page.keyboard.press('Escape')
  await expect(help).toHaveCount(0)
})
