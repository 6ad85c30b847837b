import { expect, onTestFinished, test } from 'vitest'
import { accountReset } from '@/core/account/accountReset'
import { perAccount } from '@/core/account/perAccount'
import { sendProgressStore } from '@/xmpp/sending/sendProgress'
import { resetAccountState } from '@/xmpp/session/accountReset'

test('whoever ends his work with the account still finds it; the next account finds nothing', () => {
  const transfers = perAccount(() => new Set<string>())
  transfers().add('photo.jpg')
  const ended: string[] = []
  onTestFinished(accountReset.join(() => void ended.push(...transfers())))
  sendProgressStore.getState().startSend('boris@kavinta.test')

  resetAccountState()
  expect(ended).toEqual(['photo.jpg'])
  expect(transfers().size).toBe(0)
  expect(sendProgressStore.getState().byChat).toEqual({})
})
