import { act } from 'react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { GroupMembersPanel } from '@/chat/open/GroupMembersPanel'
import { useConfirmDialog } from '@/core/ask/confirm'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { mount, send } from '@/look/testing/mount'
import { awaitsReview } from '@/xmpp/rooms/roomReview'

const anna = 'anna@kavinta.test'
const room = 'dacha@groups.kavinta.test'

test('what waits in a group goes once the user is done with its members, and not to the first of them', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  localStorage.clear()
  const { setOnline, setContacts, setMucMembers, reset } = useSession.getState()
  setOnline(anna)
  setContacts([{ jid: room, name: 'Дача', kind: 'group' }])
  const members = ['boris', 'clara', 'gleb'].map((nick) => ({
    jid: `${nick}@kavinta.test`,
    nick,
    affiliation: 'member',
  }))
  setMucMembers(room, members)
  let close = mount(<GroupMembersPanel account={anna} room={contactOf(room)!} />)
  onTestFinished(() => {
    close()
    reset()
    vi.useRealTimers()
  })
  const allow = async (nick: string) => {
    const eye = document.querySelector(`[aria-label$="мои сообщения: ${nick}"]`)
    send(eye!, new MouseEvent('click', { bubbles: true }))
    expect(awaitsReview(room)).toBe(true)
    await act(async () => useConfirmDialog.getState()!.answer(true))
  }
  await allow('boris')
  expect(awaitsReview(room)).toBe(true)
  act(() => void vi.advanceTimersByTime(60_000)) // the list stays open, and he writes on
  expect(awaitsReview(room)).toBe(false)
  await allow('clara')
  close()
  expect(awaitsReview(room)).toBe(false)
  close = mount(<GroupMembersPanel account={anna} room={contactOf(room)!} />)
  await allow('gleb')
  expect(awaitsReview(room)).toBe(false) // nobody is left to decide about
})
