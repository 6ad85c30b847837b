import { expect, it, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { loadCachedAvatar, saveCachedAvatar } from '@/look/avatars/avatarCache'

const removal = (updatedAt: number) => ({ id: '', dataUrl: null, updatedAt })

it('keeps the latest 128 photos of each account', async () => {
  emptyDatabases()
  const [anna, boris] = ['Anna@a.test/phone', 'boris@a.test']
  await saveCachedAvatar(boris, 'friend0@a.test', removal(1))
  for (let n = 128; n >= 0; n--) await saveCachedAvatar(anna, `friend${n}@a.test`, removal(10 + n))

  expect(await loadCachedAvatar('anna@a.test', 'friend0@a.test')).toBeUndefined()
  expect(await loadCachedAvatar('anna@a.test', 'Friend1@a.test')).toEqual(removal(11))
  expect(await loadCachedAvatar(boris, 'friend0@a.test')).toEqual(removal(1))
  vi.unstubAllGlobals()
})
