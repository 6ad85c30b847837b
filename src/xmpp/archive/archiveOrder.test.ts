import { expect, test } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { timeChatPage } from '@/xmpp/archive/archiveOrder'
import { xml } from '@/xmpp/client/createXmppClient'
import { resetAccountState } from '@/xmpp/session/accountReset'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'
const SECOND = 1_000_000

const item = (n: number) => ({ archiveId: `a${n}`, msg: xml('message', { id: `m${n}` }), ts: SECOND })

test('an older page leaves the order of a second alone that a catch-up has set meanwhile', () => {
  useSession.getState().setOnline(`${anna}/1`)
  timeChatPage(boris, [item(4), item(5)])
  for (let n = 0; n < 6; n++)
    useSession.getState().addMessage({ id: `m${n}`, from: boris, to: anna, body: `${n}`, ts: SECOND + n, mine: false })
  expect(timeChatPage(boris, [item(2), item(3)], 'a4').map(({ ts }) => ts)).toEqual([SECOND + 2, SECOND + 3])
})

const readOtherPages = (count: number) => {
  for (let n = 0; n < count; n++) timeChatPage('club@groups.kavinta.test', [item(n)])
}

test.for([
  { after: 'a long gap of a room', happens: () => readOtherPages(500), ts: SECOND - 1 },
  { after: 'thousands of other pages', happens: () => readOtherPages(2000), ts: SECOND },
  { after: 'a change of account', happens: resetAccountState, ts: SECOND },
])('where a page began is remembered, though not for ever: $after', ({ happens, ts }) => {
  const vera = 'vera@kavinta.test'
  timeChatPage(vera, [item(1)])
  happens()
  expect(timeChatPage(vera, [item(0)], 'a1')[0]!.ts).toBe(ts)
})
