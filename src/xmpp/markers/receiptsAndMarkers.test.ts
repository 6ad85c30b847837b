import { afterEach, expect, test } from 'vitest'
import type { Element, XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { markChatDisplayed } from '@/xmpp/markers/receiptsAndMarkers'

afterEach(() => setXmpp(null))

test('a read mark goes out once over each connection: a dead line may have lost it', async () => {
  const told: Element[] = []
  const looks = () => markChatDisplayed('club@groups.a.test', ['m1'], { group: true })
  await looks()
  for (const connection of [1, 2]) {
    setXmpp({ send: (mark: Element) => Promise.resolve(void told.push(mark)) } as unknown as XmppClient)
    await looks()
    await looks()
    expect(told).toHaveLength(connection)
  }
})
