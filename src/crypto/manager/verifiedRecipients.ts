import { fetchBundle, isDeadDevice } from '@/crypto/manager/bundles'
import {
  currentRecipientRoster,
  getVerifiedRecipientRoster,
  isDeviceListRefused,
  isDeviceListUnreadable,
  isRosterUnchanged,
  type VerifiedRecipientRoster,
} from '@/crypto/manager/deviceLists'
import { DeviceListOutdated, EncryptRefused, OmemoRecipientTrustRequired } from '@/crypto/manager/encryptRefusal'
import { refusedAt, verifiedDevice } from '@/crypto/trust/deviceTrust'
import type { PeerBundle } from '@/crypto/worker/protocol'

const NO_LIST = 'Не удалось получить актуальный список устройств собеседника.'

/** A peer whose devices the user has all verified, and the fingerprints that this rests on. */
export interface VerifiedRecipients {
  peer: string
  roster: VerifiedRecipientRoster
  fingerprints: ReadonlyMap<number, string>
}

/** Throws when a device still has to be confirmed. A device without keys can't be, so it isn't asked about. */
export async function verifyRecipients(peer: string): Promise<VerifiedRecipients> {
  const roster = await getVerifiedRecipientRoster(peer)
  // The server answered, but another list came in between.
  if (!roster && !isDeviceListUnreadable(peer)) throw new DeviceListOutdated(NO_LIST)
  // Nobody answered, as in a tunnel. That says nothing about the keys: there is nothing to decide.
  if (!roster && !isDeviceListRefused(peer)) throw new EncryptRefused('no_answer', NO_LIST)
  const ids = roster?.ids ?? []
  const unverified = ids.filter((id) => !verifiedDevice(peer, id) && refusedAt(peer, id) === undefined)
  if (!roster?.bundles) await Promise.all(unverified.map((id) => fetchBundle(peer, id)))

  const fingerprints = new Map<number, string>()
  for (const id of ids) {
    const fingerprint = verifiedDevice(peer, id)?.fingerprint
    if (fingerprint) fingerprints.set(id, fingerprint)
    else if (!isDeadDevice(peer, id) && refusedAt(peer, id) === undefined) throw new OmemoRecipientTrustRequired(peer)
  }
  if (!roster || ids.every((id) => isDeadDevice(peer, id))) throw new EncryptRefused('no_devices', NO_LIST)
  if (fingerprints.size === 0) throw new OmemoRecipientTrustRequired(peer) // he refused all the others
  return { peer, roster, fingerprints }
}

/**
 * Throws when the list or a decision changed since. An encrypted message may wait for the connection, while the list
 * grows old.
 */
export function demandStillVerified({ peer, roster, fingerprints }: VerifiedRecipients, isSealed = false): void {
  if (isSealed ? !isRosterUnchanged(peer, roster) : currentRecipientRoster(peer) !== roster)
    throw new DeviceListOutdated('Список устройств изменился. Подготовим отправку заново.')
  for (const [id, fingerprint] of fingerprints)
    if (verifiedDevice(peer, id)?.fingerprint !== fingerprint) throw new OmemoRecipientTrustRequired(peer)
}

/** The published keys of every verified device, read once for all messages that go out under the same list. */
export async function verifiedBundles(recipients: VerifiedRecipients): Promise<ReadonlyMap<number, PeerBundle>> {
  const { peer, roster, fingerprints } = recipients
  if (roster.bundles) return roster.bundles
  demandStillVerified(recipients)
  const bundles = new Map<number, PeerBundle>()
  await Promise.all(
    [...fingerprints].map(async ([id, fingerprint]) => {
      const bundle = await fetchBundle(peer, id, fingerprint)
      if (bundle) bundles.set(id, bundle)
    }),
  )
  demandStillVerified(recipients)
  if ([...fingerprints.keys()].some((id) => !bundles.has(id) && !isDeadDevice(peer, id)))
    throw new EncryptRefused('no_session', 'Не удалось получить ключи всех устройств собеседника.')
  roster.bundles = bundles
  return bundles
}
