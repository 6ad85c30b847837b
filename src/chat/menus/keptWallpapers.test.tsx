import { expect, test } from 'vitest'
import { moveWallpapers } from '@/chat/menus/keptWallpapers'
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
