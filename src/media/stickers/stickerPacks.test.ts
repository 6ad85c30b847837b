import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { readStickerBlob } from '@/media/stickers/stickerBlobs'
import { importBlobsAsPack, removePack, type StickerFile } from '@/media/stickers/stickerPacks'
import { useStickerStore } from '@/media/stickers/stickerStore'
import { fetchTelegramStickerPack, parseTelegramStickerLink } from '@/media/stickers/telegramPacks'

const fresh = useStickerStore.getInitialState()
beforeEach(() => {
  emptyDatabases()
  useStickerStore.setState(fresh, true)
})
afterEach(() => {
  vi.unstubAllGlobals()
})

const file = (name: string, mime = ''): StickerFile => ({ name, mime, blob: new Blob([name]) })

test('a pack takes what can be shown, and keeps it until the pack goes', async () => {
  const files = [file('a.webp'), file('b.tgs'), file('c.bin'), file('d.txt', 'text/plain')]
  const pack = await importBlobsAsPack(' ', files)
  expect(pack.title).toBe('Стикеры')
  expect(pack.stickers.map(({ name, mime }) => [name, mime])).toEqual([
    ['a.webp', 'image/webp'],
    ['c.bin', 'application/octet-stream'],
  ])
  const { blobKey } = pack.stickers[0]!
  expect(await (await readStickerBlob(blobKey))?.text()).toBe('a.webp')
  await removePack(pack.id)
  expect(await readStickerBlob(blobKey)).toBeUndefined()
  await expect(importBlobsAsPack('x', [file('b.tgs')])).rejects.toThrow('Нет подходящих файлов')
})

test('a Telegram pack takes the place of its older copy', async () => {
  const first = await importBlobsAsPack('Свои', [file('a.png')])
  const cats = await importBlobsAsPack('Коты', [file('b.png')], { tgShortName: 'Cats_2' })
  useStickerStore.getState().toggleFavorite(first.coverId)
  useStickerStore.getState().toggleFavorite(cats.coverId)

  const again = await importBlobsAsPack('Коты', [file('b.png')], { tgShortName: 'cats_2' })
  const { packs, favorites, activePackId } = useStickerStore.getState()
  expect(packs).toEqual([first, again])
  expect(favorites).toEqual([first.coverId])
  expect(activePackId).toBe(again.id)

  await removePack(again.id)
  expect(useStickerStore.getState().activePackId).toBe(first.id)
  await removePack(first.id)
  expect(useStickerStore.getState().activePackId).toBeNull()
})

test.each([
  ['смотри https://t.me/addstickers/Cats_2 какие', 'Cats_2'],
  ['TELEGRAM.ME/addstickers/Cats', 'Cats'],
  [' Cats_2 ', 'Cats_2'],
  ['a', undefined],
  ['-123/456', undefined],
  ['', undefined],
])('"%s" names the pack %s', (text, name) => {
  expect(parseTelegramStickerLink(text)).toBe(name)
})

/** Answers requests to the Bot API by the end of their address; what it doesn't know is a dead server. */
function botApi(answers: Record<string, unknown>): string[] {
  const asked: string[] = []
  vi.stubGlobal('fetch', async (url: string) => {
    asked.push(url)
    const answer = Object.entries(answers).find(([end]) => url.endsWith(end))?.[1]
    if (answer === undefined) return new Response('', { status: 502 })
    if (typeof answer === 'string') return new Response(answer, { headers: { 'content-type': 'image/webp' } })
    return Response.json(answer, { status: 'error_code' in (answer as object) ? 404 : 200 })
  })
  return asked
}
const gives = (result: unknown) => ({ ok: true, result })
const progress = () => {}

test('a Telegram pack: videos as they are, animations as pictures, without what fails', async () => {
  const asked = botApi({
    // The relay is dead: only the second server answers for the set.
    'telegram-api.test/bot5:x/getStickerSet?name=Cats': gives({
      name: 'Cats',
      title: 'Коты',
      stickers: [
        { file_id: 'video', is_video: true },
        { file_id: 'tgs', is_animated: true, thumb: { file_id: 'still' } },
        { file_id: 'tgs', is_animated: true },
        { file_id: 'lost' },
        { file_id: 'photo' },
      ],
    }),
    'file_id=video': gives({ file_path: 'v/1' }),
    'file_id=still': gives({ file_path: 'v/2.jpg' }),
    'file_id=photo': gives({ file_path: 'v/3.jpg' }),
    'v/1': 'видео',
    'v/2.jpg': 'кадр',
    'v/3.jpg': 'фото',
  })
  const pack = await fetchTelegramStickerPack('t.me/addstickers/Cats', ' 5:x ', progress)
  expect(pack.title).toBe('Коты')
  expect(pack.stickers.map(({ name, mime }) => [name, mime])).toEqual([
    ['sticker-Cats_1.webm', 'video/webm'],
    ['sticker-Cats_2.webp', 'image/webp'],
    ['sticker-Cats_5.webp', 'image/jpeg'],
  ])
  expect(asked[0]).toBe('https://update.kavinta.test/tg/bot5:x/getStickerSet?name=Cats')
})

test('a token that Telegram refuses is named as the reason', async () => {
  botApi({ 'name=Cats': { ok: false, error_code: 404, description: 'Not Found' } })
  await expect(fetchTelegramStickerPack('Cats', '5:x', progress)).rejects.toThrow(
    /токен бота недействителен.*Not Found/,
  )
  botApi({})
  await expect(fetchTelegramStickerPack('Cats', '5:x', progress)).rejects.toThrow('HTTP 502')
})
