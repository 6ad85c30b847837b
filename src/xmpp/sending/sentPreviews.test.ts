import { afterEach, expect, test, vi } from 'vitest'
import { getBlobUrl, rememberBlobUrl, revokeAllBlobUrls } from '@/xmpp/sending/sentPreviews'

const MB = 1024 * 1024

afterEach(revokeAllBlobUrls)

test('of what was sent from here the latest stays at hand, and so does what is large or still waits', () => {
  const revoked = vi.spyOn(URL, 'revokeObjectURL')
  rememberBlobUrl('waits', 'blob:waits')
  rememberBlobUrl('film', 'blob:film', 700 * MB)
  for (let n = 1; n <= 30; n++) rememberBlobUrl(`photo ${n}`, `blob:${n}`, 10 * MB)
  const isThere = (id: string) => getBlobUrl(id) !== undefined
  expect(['waits', 'film', 'photo 10', 'photo 11', 'photo 30'].map(isThere)).toEqual([true, true, false, true, true])
  expect(revoked).toHaveBeenCalledTimes(10)

  rememberBlobUrl('waits', 'blob:waits', 10 * MB) // it has left
  expect(['waits', 'photo 11', 'photo 12'].map(isThere)).toEqual([true, false, true])
})
