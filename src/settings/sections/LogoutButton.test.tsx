import { act } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { cancelConfirm, useConfirmDialog } from '@/core/ask/confirm'
import { useSession } from '@/core/session/sessionStore'
import { button, mount } from '@/look/testing/mount'
import { LogoutButton } from '@/settings/sections/LogoutButton'
import { getTextOutbox } from '@/xmpp/outbox/appTextOutbox'
import { AT_ONCE } from '@/xmpp/outbox/outboxItems'

const QUESTION = 'Выйти из аккаунта?'
const IN_BROWSER = `${QUESTION} Вы выйдете и в других вкладках.`

afterEach(() => {
  cancelConfirm()
  getTextOutbox().clear()
  useSession.getState().reset()
  vi.unstubAllGlobals()
})

test('whoever signs out learns that others keep what he deleted', async () => {
  useSession.setState({ jid: 'anna@kavinta.test/1', conn: 'reconnecting' })
  getTextOutbox().change('boris@kavinta.test', { kind: 'retract', targetId: 'm1' }, 1)
  getTextOutbox().change('boris@kavinta.test', { kind: 'reactions', targetId: 'm2', emojis: ['🔥'], before: [] }, 1)
  const close = mount(<LogoutButton />)
  await act(async () => button('Выйти')!.click())
  const warning = 'Ещё не удалено у других: 1 сообщение. После выхода оно там останется. '
  await vi.waitFor(() => expect(useConfirmDialog.getState()?.message).toBe(warning + QUESTION))
  close()
})

test.each([
  ['a web page', true, 0, IN_BROWSER],
  ['a web page', true, 1, `Ещё не отправлено: 1 сообщение. После выхода оно пропадёт. ${IN_BROWSER}`],
  ['a web page', true, 3, `Ещё не отправлено: 3 сообщения. После выхода они пропадут. ${IN_BROWSER}`],
  ['a shell, which keeps them', false, 3, QUESTION],
])('whoever signs out of %s (%s) while %i texts wait is asked', async (_place, isWeb, count, question) => {
  vi.stubGlobal('__WEB_SHELL__', isWeb)
  useSession.setState({ jid: 'anna@kavinta.test/1', conn: 'reconnecting' })
  for (let n = 0; n < count; n++)
    getTextOutbox().enqueue({
      id: `m${n}`,
      to: 'boris@kavinta.test',
      body: 'Привет',
      ts: n,
      state: AT_ONCE,
      attempts: 0,
    })
  const close = mount(<LogoutButton />)
  await act(async () => button('Выйти')!.click())
  await vi.waitFor(() => expect(useConfirmDialog.getState()?.message).toBe(question))
  close()
})
