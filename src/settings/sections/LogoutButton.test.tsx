import { act } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { cancelConfirm, useConfirmDialog } from '@/core/ask/confirm'
import { useSession } from '@/core/session/sessionStore'
import { button, mount } from '@/look/testing/mount'
import { LogoutButton } from '@/settings/sections/LogoutButton'
import { getTextOutbox } from '@/xmpp/outbox/appTextOutbox'

const QUESTION = 'Выйти из аккаунта?'

afterEach(() => {
  cancelConfirm()
  getTextOutbox().clear()
  useSession.getState().reset()
  vi.unstubAllGlobals()
})

test.each([
  ['a web page', true, 0, QUESTION],
  ['a web page', true, 1, `Ещё не отправлено: 1 сообщение. После выхода оно пропадёт. ${QUESTION}`],
  ['a web page', true, 3, `Ещё не отправлено: 3 сообщения. После выхода они пропадут. ${QUESTION}`],
  ['a shell, which keeps them', false, 3, QUESTION],
])('whoever signs out of %s (%s) while %i texts wait is asked', async (_place, isWeb, count, question) => {
  vi.stubGlobal('__WEB_SHELL__', isWeb)
  useSession.setState({ jid: 'anna@kavinta.test/1', conn: 'reconnecting' })
  for (let n = 0; n < count; n++)
    getTextOutbox().enqueue({ id: `m${n}`, to: 'boris@kavinta.test', body: 'Привет', ts: n, attempts: 0, nextAt: 0 })
  const close = mount(<LogoutButton />)
  await act(async () => button('Выйти')!.click())
  expect(useConfirmDialog.getState()?.message).toBe(question)
  close()
})
