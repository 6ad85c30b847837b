import { expect, test } from 'vitest'
import { SERVICE_IDS } from '@/core/screens'
import { guestServiceTarget } from '@/shell/guest/guestTarget'

test.each([
  ['vpn', 'vpn'],
  ['link', 'link'],
  ['rooms', 'chats'],
  ['map', 'chats'],
  ['constructor', 'chats'],
])('%s leads a guest to %s', (id, target) => expect(guestServiceTarget(id, SERVICE_IDS)).toBe(target))
