import { expect, onTestFinished, test } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { diagnoseAndFix } from '@/crypto/manager/diagnosis'
import { omemo } from '@/crypto/manager/managerState'

test('without a line the diagnosis neither judges nor mends anything', async () => {
  const before = { ...omemo }
  onTestFinished(() => void Object.assign(omemo, before))
  Object.assign(omemo, { account: 'anna@kavinta.test', deviceId: 5 })
  useSession.setState({ conn: 'reconnecting' })
  expect(await diagnoseAndFix()).toBe('Нет связи с сервером. Проверьте, когда она появится.')
})
