import { readFileSync } from 'node:fs'
import type { Page } from '@playwright/test'
import { expect, test, type Someone } from './support/journey'

const account = 'анна/…@kavinta.test'

/** The shell's page without the program, which would use the bridge too. */
async function openBridge(person: Someone) {
  const { page, shell } = await person.opensDesktop()
  await page.route('**/assets/**', (route) => route.abort())
  await page.reload()
  return { page, shell }
}

test('the desktop shell keeps what the program gives it', async ({ people }) => {
  const [anna] = await people('anna')
  const { page, shell } = await openBridge(anna)

  const first = await page.evaluate(async (me) => {
    const bridge = window.tremzorchat!
    bridge.logWrite!('a line')
    await bridge.profileSaveSettings!({ look: 'gold' })
    const login = { user: me, domain: '', password: 'тайна', autoLogin: true }
    await bridge.profileSaveAccount!({ ...login, rememberPassword: true })
    await bridge.historyPut!(me, 'a/b', [])
    await bridge.historyPut!(me, 'gone', [])
    await bridge.historyDelete!(me, 'gone')
    await bridge.omemoSave!(me, { deviceId: 7 })
    const saved = await bridge.saveFile!({ dataBase64: btoa('hello'), fileName: '../../out.txt' })
    const refused = await bridge.netFetch!({ url: 'http://127.0.0.1/' })
    const fetched = await bridge.netFetch!({ url: 'https://kavinta.test/no-such-page', responseType: 'text' })
    return { platform: bridge.platform, saved, refused, fetched }
  }, account)
  expect(first).toMatchObject({
    platform: 'win32',
    saved: { ok: true, bytes: 5 },
    refused: { ok: false, error: 'URL not allowed' },
    fetched: { ok: false, status: 404 },
  })
  expect(first.saved.path).toMatch(/saved\/[^/]+out\.txt$/)
  expect(readFileSync(first.saved.path!, 'utf8')).toBe('hello')

  await page.reload()
  const { path, ...kept } = await page.evaluate(async (me) => {
    const bridge = window.tremzorchat!
    const profile = await bridge.profileLoad!()
    return { ...profile, history: await bridge.historyGetAll!(me), keys: await bridge.omemoLoad!(me) }
  }, account)
  expect(kept).toMatchObject({
    settings: { look: 'gold' },
    account: { user: account, password: 'тайна' },
    history: { ok: true, chats: { 'a/b': [] } },
    keys: { ok: true, snapshot: { deviceId: 7 } },
  })
  expect(readFileSync(path!, 'utf8')).not.toContain('тайна')
  expect(shell.calls).toContainEqual({ member: 'logWrite', args: ['a line'] })
})

test('the desktop shell tells the program what happens, and waits for it before it quits', async ({ people }) => {
  const [anna] = await people('anna')
  const { page, shell } = await openBridge(anna)
  const heard = await page.evaluateHandle(() => {
    const modes: string[] = []
    window.tremzorchat!.onWindowMode!((mode) => modes.push(mode))
    return modes
  })
  shell.tell('windowMode', 'hidden')
  await expect.poll(() => heard.jsonValue()).toEqual(['hidden'])

  shell.answers.set('windowIsFocused', false)
  expect(await page.evaluate(() => window.tremzorchat!.windowIsFocused!())).toBe(false)

  await page.evaluate(() => {
    const bridge = window.tremzorchat as unknown as { onAppFlush(save: () => Promise<void>): void }
    bridge.onAppFlush(async () => {
      await new Promise((done) => setTimeout(done, 100))
      await window.tremzorchat!.historyPut!('anna', 'last', [])
    })
  })
  await shell.flush()
  expect(shell.calls.at(-2)).toEqual({ member: 'historyPut', args: ['anna', 'last', []] })
})

test('only the page itself can use the shell', async ({ people }) => {
  const [anna] = await people('anna')
  const { page, shell } = await anna.opensDesktop()
  const stranger = await anna.opens()
  const token = await page.locator('script[data-token]').getAttribute('data-token')
  const connects = (from: Page, secret: string | null) =>
    from.evaluate(
      (url) =>
        new Promise((resolve) => {
          const socket = new WebSocket(url)
          socket.onopen = () => resolve(true)
          socket.onerror = () => resolve(false)
        }),
      `${shell.address.replace('http', 'ws')}shell?token=${secret}`,
    )
  expect(await connects(page, token)).toBe(true)
  expect(await connects(page, 'guessed')).toBe(false)
  expect(await connects(stranger, token)).toBe(false)
})
