import { expect, test, vi } from 'vitest'
import { keepWallpaper, moveWallpapers } from '@/chat/menus/keptWallpapers'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { changeRecord } from '@/core/recordDatabase'
import { emptyDatabases } from '@/core/testing/emptyDatabases'

const boris = 'boris@kavinta.test'

test('a picture that an earlier version put into local storage leaves it, once the database has it', async () => {
  emptyDatabases()
  useChatPrefs.setState({ byJid: { [boris]: { wallpaper: 'data:image/png;base64,AAEC', nickname: 'Брат' } } })
  await moveWallpapers()
  expect(useChatPrefs.getState().get(boris)).toEqual({ wallpaper: expect.stringMatching(/^kept:/), nickname: 'Брат' })
  let picture: unknown
  await changeRecord(`tremzor.wallpaper.${boris}`, (stored) => void (picture = stored))
  expect(picture).toMatchObject({ type: 'image/png' })
})

test('pictures that are kept in the same moment are told apart', async () => {
  emptyDatabases()
  vi.spyOn(Date, 'now').mockReturnValue(1)
  for (const jid of [boris, 'vera@kavinta.test']) await keepWallpaper(jid, new Blob(['picture']))
  const marks = Object.values(useChatPrefs.getState().byJid).map(({ wallpaper }) => wallpaper)
  expect(new Set(marks).size).toBe(2)
})
