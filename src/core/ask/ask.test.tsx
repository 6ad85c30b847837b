import { beforeEach, expect, it, vi } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { cancelConfirm, confirmAction, useConfirmDialog } from './confirm'
import { closePromptDialog, openPromptDialog, usePromptDialog } from './prompt'

beforeEach(() => {
  cancelConfirm()
  closePromptDialog()
  useSession.setState({ jid: 'ivan@kavinta.test/one' })
})

it('takes one question at a time and one answer to it', async () => {
  const first = confirmAction('Выйти?', 'Выйти')
  const request = useConfirmDialog.getState()
  expect(request).toMatchObject({ message: 'Выйти?', acceptLabel: 'Выйти' })
  await expect(confirmAction('Удалить?')).resolves.toBe(false)
  request?.answer(true)
  await expect(first).resolves.toBe(true)

  const second = confirmAction('Удалить?')
  request?.answer(true) // late, and for another question
  expect(useConfirmDialog.getState()).toMatchObject({ message: 'Удалить?', acceptLabel: 'Подтвердить' })
  cancelConfirm()
  await expect(second).resolves.toBe(false)
})

it('drops open questions with the account, not with a reconnect', async () => {
  const answered = vi.fn<(accepted: boolean) => void>()
  const answer = confirmAction('Выйти?').then(answered)
  openPromptDialog({ title: 'Имя', onSubmit: () => {} })

  useSession.setState({ jid: 'ivan@kavinta.test/two' })
  expect(useConfirmDialog.getState()).not.toBeNull()
  expect(usePromptDialog.getState()).not.toBeNull()

  useSession.setState({ jid: null })
  await answer
  expect(answered).toHaveBeenCalledWith(false)
  expect(usePromptDialog.getState()).toBeNull()
})
