import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { testBrowser } from '@/crypto/keys/testBrowser'
import { openTestDevice } from '@/crypto/manager/testDevice'
import { makePeople } from '@/xmpp/testing/people'

beforeEach(() => void testBrowser())
afterAll(() => void vi.unstubAllGlobals())

test('two people write to each other', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const here = await openTestDevice(anna!)
  const there = await openTestDevice(boris!)
  await Promise.all([here.start(), there.start()])

  const first = await there.receives(await here.sends(boris!.jid, 'Привет'))
  expect(first.toString()).not.toContain('Привет')
  expect(await there.decryptMessage(first)).toBe('Привет')
  const answer = await here.receives(await there.sends(anna!.jid, 'И тебе'))
  expect(await here.decryptMessage(answer)).toBe('И тебе')
})
