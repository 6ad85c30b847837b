import { expect, test } from 'vitest'
import { forgetAccountValues, perAccount, perAccountStore } from '@/core/account/perAccount'

test('the next account finds nothing of the last one', () => {
  const recordings = perAccount(() => new Map<string, number>())
  const store = perAccountStore(() => ({ open: false }))
  recordings().set('a', 1)
  store.setState({ open: true })
  expect(recordings().get('a')).toBe(1)
  forgetAccountValues()
  expect(recordings().size).toBe(0)
  expect(store.getState()).toEqual({ open: false })
})
