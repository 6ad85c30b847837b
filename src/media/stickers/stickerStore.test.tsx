import { expect, test } from 'vitest'
import { useStickerStore } from '@/media/stickers/stickerStore'

test('a pack that another tab imported outlives a press in this one', () => {
  const key = 'tremzorchat-stickers-meta'
  const sticker = { id: 's', blobKey: 'b', mime: 'image/gif', name: 'точка' }
  const pack = { id: 'p', title: 'Точки', source: 'files', createdAt: 1, stickers: [sticker], coverId: 's' }
  const newValue = JSON.stringify({
    state: { version: 1, packs: [pack], activePackId: 'p', favorites: [] },
    version: 0,
  })
  window.dispatchEvent(new StorageEvent('storage', { key, oldValue: null, newValue }))
  expect(localStorage.getItem(key)).toBeNull() // an answer could undo what came since
  useStickerStore.getState().toggleFavorite('s')
  expect(JSON.parse(localStorage.getItem(key)!)).toMatchObject({ state: { packs: [pack], favorites: ['s'] } })
})
