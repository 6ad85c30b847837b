import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { localStorageOnDisk, untilInDatabase } from '@/core/testing/killedBrowser'

const anna = 'anna@kavinta.test'

async function openPage() {
  vi.resetModules()
  return {
    ...(await import('@/assistant/memory/memoryRecords')),
    ...(await import('@/core/decisionCopy')),
    ...(await import('@/core/keptStorage')),
    ...(await import('@/core/storedItem')),
    ...(await import('@/core/tabChannel')),
    ...(await import('@/media/stickers/stickerStore')),
  }
}
const textsOf = (page: Awaited<ReturnType<typeof openPage>>) => page.readMemoryItems(anna)?.map(({ text }) => text)

beforeEach(() => {
  localStorage.clear()
  emptyDatabases()
})

test('a crash takes nothing that was made in the last minute, and brings nothing back', async () => {
  const first = await openPage()
  first.saveMemory(anna, 'ключ под ковриком')
  await untilInDatabase('tremzor.kept', 'ковриком')
  const browserDies = localStorageOnDisk()
  first.removeMemoryItem(anna, first.readMemoryItems(anna)![0]!)
  first.saveMemory(anna, 'код двери 4711')
  first.useStickerStore.getState().toggleFavorite('кот')
  first.keepItem('plan', null)
  await untilInDatabase('tremzor.kept', 'кот')

  browserDies()
  localStorage.setItem('plan', 'old')
  const second = await openPage()
  expect(textsOf(second)).toEqual(['ключ под ковриком'])
  await second.decisionsRestored()
  expect(textsOf(second)).toEqual(['код двери 4711'])
  expect(second.useStickerStore.getState().favorites).toEqual(['кот'])
  expect(localStorage.getItem('plan')).toBeNull()
})

test('what a closed page had no time to copy is copied by the next one', async () => {
  const first = await openPage()
  first.saveMemory(anna, 'раз')
  await untilInDatabase('tremzor.kept', 'раз')
  const browserDies = localStorageOnDisk()
  const database = indexedDB
  vi.stubGlobal('indexedDB', undefined)
  const closing = await openPage()
  closing.saveMemory(anna, 'два')

  vi.stubGlobal('indexedDB', database)
  await openPage().then(({ decisionsRestored }) => decisionsRestored())
  await untilInDatabase('tremzor.kept', 'два')
  browserDies()
  const last = await openPage()
  await last.decisionsRestored()
  expect(textsOf(last)).toEqual(['раз', 'два'])
})

test('what one tab has no room for isn’t forgotten when another one keeps something', async () => {
  const [one, other] = [await openPage(), await openPage()]
  for (const page of [one, other]) page.openTabChannel()
  await Promise.all([one.decisionsRestored(), other.decisionsRestored()])
  const setItem = localStorage.setItem.bind(localStorage)
  const full = vi.spyOn(localStorage, 'setItem').mockImplementation((key, text) => {
    if (key === 'key') throw new Error('full')
    setItem(key, text)
  })
  one.keepItemAnyway('key', 'of the catalog')
  await untilInDatabase('tremzor.kept', 'of the catalog')
  await vi.waitFor(() => expect(other.readItem('key')).toBe('of the catalog'))
  other.keepItem('plan', 'new')
  await untilInDatabase('tremzor.kept', 'new')
  await untilInDatabase('tremzor.kept', 'of the catalog')
  full.mockRestore()
})

test('where there is no room any more, what a crash took is back and can be changed, and new stickers stay', async () => {
  const first = await openPage()
  const browserDies = localStorageOnDisk()
  for (const text of ['ключ под ковриком', 'код двери 4711']) first.saveMemory(anna, text)
  await untilInDatabase('tremzor.kept', '4711')
  browserDies()

  const full = vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new Error('full')
  })
  onTestFinished(() => full.mockRestore())
  const [one, other] = [await openPage(), await openPage()]
  for (const page of [one, other]) page.openTabChannel()
  await Promise.all([one.decisionsRestored(), other.decisionsRestored()])
  expect(one.removeMemoryItem(anna, one.readMemoryItems(anna)![0]!)).toBe(true)
  expect(textsOf(one)).toEqual(['код двери 4711'])

  const favorites = (page: typeof one) => page.useStickerStore.getState().favorites
  one.useStickerStore.getState().toggleFavorite('кот')
  await vi.waitFor(() => expect(favorites(other)).toEqual(['кот']))
  other.useStickerStore.getState().toggleFavorite('пёс')
  await untilInDatabase('tremzor.kept', 'пёс')
  const last = await openPage()
  await last.decisionsRestored()
  expect(textsOf(last)).toEqual(['код двери 4711'])
  expect(favorites(last)).toEqual(['пёс', 'кот'])
})
