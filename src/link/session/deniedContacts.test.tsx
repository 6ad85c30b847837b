import { expect, test } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { loadEnrollment } from '@/link/device/enrollment'
import { allowContact, isDeniedContact } from '@/link/session/deniedContacts'

test('the accounts of a computer refuse each for itself, also whom an earlier version refused for all', () => {
  const father = 'father@kavinta.test'
  const [mother, son] = ['mother@kavinta.test', 'son@kavinta.test']
  const refuse = (account: string, allowed?: boolean) => {
    useSession.setState({ jid: `${account}/1` })
    if (allowed !== undefined) allowContact(father, allowed)
    return isDeniedContact(father)
  }
  for (const account of [mother, son]) loadEnrollment(account)
  useSettings.getState().patch({ linkDeny: [father] })
  expect([refuse(mother), refuse(son), refuse(son, true), refuse(mother)]).toEqual([true, true, false, true])
  expect([refuse(mother, true), refuse(son, false), refuse(mother)]).toEqual([false, true, false])
})
