import { afterEach, expect, test } from 'vitest'
import { forgetXmppResource, xmppResourceName } from '@/xmpp/client/resourceName'

const KEY = 'tremzorchat-xmpp-resource'
afterEach(() => localStorage.clear())

test('an installation keeps its name until another client took it', () => {
  localStorage.setItem(KEY, 'ab12cd')
  expect(xmppResourceName()).toBe('tremzorchat.ab12cd')
  forgetXmppResource()
  const next = xmppResourceName()
  expect(next).not.toBe('tremzorchat.ab12cd')
  expect(xmppResourceName()).toBe(next)
})

test.each(['aB12cd', 'ab12c', 'ab12cde', ''])('draws a new name in place of %j', (stored) => {
  localStorage.setItem(KEY, stored)
  expect(xmppResourceName()).toMatch(/^tremzorchat\.[a-z0-9]{6}$/)
  expect(localStorage.getItem(KEY)).not.toBe(stored)
})
