import { beforeEach, expect, it } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { forgetPeerPin, hasPeerPin, readPeerPin, savePeerPin } from '@/link/hub/savedPasswords'

const KEY = 'tremzor.link.peerPins'
const NUMBER = '123456789'

beforeEach(() => {
  localStorage.clear()
  emptyDatabases()
})

it('comes back but is never readable in the storage, also when an older version left it so', async () => {
  localStorage.setItem(KEY, JSON.stringify({ [NUMBER]: '654321', other: 'x' }))
  for (let times = 0; times < 2; times++) {
    expect(await readPeerPin(NUMBER)).toBe('654321')
    expect(localStorage.getItem(KEY)).not.toContain('654321')
  }
  emptyDatabases() // the key is gone
  expect([hasPeerPin(NUMBER), await readPeerPin(NUMBER)]).toEqual([true, ''])
})

it('a password that was forgotten meanwhile is not saved after all', async () => {
  const saving = savePeerPin(NUMBER, '654321')
  forgetPeerPin(NUMBER)
  await saving
  expect(hasPeerPin(NUMBER)).toBe(false)
  await savePeerPin(NUMBER, '12345')
  expect(hasPeerPin(NUMBER)).toBe(false)
})

it('hostile: whatever is stored, there is no password or a real one', async () => {
  for (const value of [null, 1, '12345', {}, { iv: '?', data: '?' }, { iv: '', data: '' }, [1]]) {
    localStorage.setItem(KEY, JSON.stringify({ [NUMBER]: value }))
    expect(await readPeerPin(NUMBER)).toBe('')
  }
  localStorage.setItem(KEY, '[')
  expect(hasPeerPin(NUMBER)).toBe(false)
})
