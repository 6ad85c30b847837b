import { expect, test } from './support/journey'
import { signIn } from './support/signIn'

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

  await page.setViewportSize({ width: 600, height: 800 })
  await expect(vpn).toBeHidden()
  const more = page.getByRole('button', { name: 'Другие разделы' })
  await more.click()
  await more.click()
  await expect(page.getByRole('menu')).toBeHidden()
  await more.click()
  await page.getByRole('menuitem', { name: 'ВПН' }).click()
  await expect(page.getByRole('heading', { name: 'ВПН' })).toBeVisible()
})

test('a click on a notification opens its chat from any screen', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const { page, shell } = await anna.opensDesktop()
  await signIn(page, anna)
  await page.getByRole('button', { name: /паспорт/i }).click()
  shell.tell('notifyClick', { peerJid: boris.jid })
  await expect(page.getByRole('region', { name: boris.name })).toBeVisible()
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
  expect(lines.at(-1)?.args[0]).toContain('дозапись перед выходом завершена')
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

test('a message counts as read only once the user looks at it', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const { page, shell } = await anna.opensDesktop()
  await signIn(page, anna)
  const other = await boris.connects()
  await page.getByRole('button', { name: boris.name }).click()

  // Playwright gives every page the focus.
  shell.answers.set('windowIsFocused', false)
  await page.evaluate(() => (document.hasFocus = () => false))
  other.send(
    `<message xmlns="jabber:client" type="chat" id="unseen" to="${anna.jid}"><body>Ты здесь?</body><markable xmlns="urn:xmpp:chat-markers:0"/></message>`,
  )
  await expect(page.getByRole('button', { name: 'Чаты, непрочитанных: 1' })).toBeVisible()
  expect(other.received.join()).not.toContain('<displayed')

  await page.evaluate(() => {
    document.hasFocus = () => true
    window.dispatchEvent(new Event('focus'))
  })
  await other.receives(/<displayed [^>]*id=['"]unseen/)
  await expect(page.getByRole('button', { name: 'Чаты', exact: true })).toBeVisible()
})
