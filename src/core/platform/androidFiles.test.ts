import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ChatMessage } from '@/core/session/chatMessage'
import {
  type Filesystem,
  historyDelete,
  historyFileName,
  historyGetAll,
  historyPut,
  saveFile,
} from '@/core/platform/androidFiles'

let files: Map<string, string>
let failing: string[]

/** Works like the plugin, one turn later for each call. */
function filesystem(): Filesystem {
  const call = async <T>(name: string, act: () => T) => {
    await Promise.resolve()
    if (failing.includes(name)) throw new Error(`${name} failed`)
    return act()
  }
  return {
    mkdir: () => call('mkdir', () => {}),
    readdir: ({ path }) =>
      call('readdir', () => ({
        files: [...files.keys()]
          .filter((key) => key.startsWith(`${path}/`))
          .map((key) => ({ name: key.slice(path.length + 1) })),
      })),
    readFile: ({ path }) => call('readFile', () => ({ data: files.get(path)! })),
    writeFile: ({ path, data }) =>
      call('writeFile', () => {
        files.set(path, data)
        return { uri: `file:///${path}` }
      }),
    rename: ({ from, to }) =>
      call('rename', () => {
        files.set(to, files.get(from)!)
        files.delete(from)
      }),
    deleteFile: ({ path }) => call('deleteFile', () => void files.delete(path)),
  }
}

beforeEach(() => {
  files = new Map()
  failing = []
  vi.stubGlobal('window', { tremzorNative: { platform: 'android', plugins: { Filesystem: filesystem() } } })
})
afterEach(() => vi.unstubAllGlobals())

const account = 'алиса@kavinta.test'
const chatKey = 'bob/?>@kavinta.test|алиса@kavinta.test'
const messages = [{ id: 'm1', body: 'привет' }] as ChatMessage[]

test('chats are kept in files with harmless names, and broken ones are skipped', async () => {
  expect(await historyGetAll(account)).toEqual({ ok: true, chats: {} })
  expect(await historyPut(account, chatKey, messages)).toEqual({ ok: true })
  expect([...files.keys()]).toEqual([expect.stringMatching(/^history\/[\w-]+\/[\w-]+\.json$/)])
  files.set(`history/${historyFileName(account)}/broken.json`, '{"key":')
  expect(await historyGetAll(account)).toEqual({ ok: true, chats: { [chatKey]: messages } })
  failing = ['readdir']
  expect(await historyGetAll(account)).toEqual({ ok: false, chats: {}, error: 'readdir failed' })
})

test('a write that breaks off leaves the former messages, and a deleted chat stays deleted', async () => {
  await historyPut(account, chatKey, messages)
  failing = ['rename']
  expect(await historyPut(account, chatKey, [])).toMatchObject({ ok: false })
  expect((await historyGetAll(account)).chats).toEqual({ [chatKey]: messages })
  failing = []
  await Promise.all([historyPut(account, chatKey, messages), historyDelete(account, chatKey)])
  expect((await historyGetAll(account)).chats).toEqual({})
})

test('a saved file never replaces another', async () => {
  const save = (fileName: string) => saveFile({ fileName, dataBase64: 'AAAA' })
  const saved = await Promise.all(['photo.jpg', '../Photo.JPG', 'photo.jpg'].map(save))
  expect(saved.map(({ path }) => path?.split('/').at(-1))).toEqual(['photo.jpg', 'Photo (2).JPG', 'photo (3).jpg'])
  expect(saved[0]).toMatchObject({ ok: true, bytes: 3 })

  const { path } = await save('я'.repeat(200) + '.pdf')
  expect(path).toMatch(/я\.pdf$/)
  expect(new TextEncoder().encode(path?.split('/').at(-1)).length).toBeLessThanOrEqual(255)
})
