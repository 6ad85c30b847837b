import { beforeEach, expect, vi } from 'vitest'
import { testSecrets } from '@/cabins/testing/secrets'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { disconnectXmpp } from '@/xmpp/session/closeSession'
import { connectXmpp } from '@/xmpp/session/connect'
import { type Person, serviceUrl } from '@/xmpp/testing/people'

/** Each test of the file begins on a device that nobody has used, and ends signed out. */
export function eachOnNewDevice(): void {
  beforeEach(() => {
    testSecrets()
    useSettings.getState().patch({ xmppWsUrl: serviceUrl })
    return disconnectXmpp
  })
}

/** In place of whoever is signed in; settles once the contacts are there. */
export async function signIn({ name, password }: Person): Promise<void> {
  await disconnectXmpp()
  await connectXmpp({ user: name, password })
  await vi.waitFor(() => expect(useSession.getState().contacts.some(({ subscription }) => subscription)).toBe(true))
}
