import { expect, test } from 'vitest'
import { useSettings } from '@/core/settings/settingsStore'
import { takeDecisions, withRefusals } from '@/crypto/backup/backupDecisions'

const device = 'boris@kavinta.test:7'
const met = { [`roster:${device}`]: 'blind', [`${device}:fp:aa`]: 'blind' }
const refused = { ...met, [`${device}:fp:aa`]: 'untrusted', [`refused:${device}`]: '1700000000000' }
const refusedUnseen = { [device]: 'untrusted', [`refused:${device}`]: '1700000000000' }
const confirmed = { [`roster:${device}`]: 'verified', [`${device}:fp:aa`]: 'verified' }
const distrusted = { ...met, [`${device}:fp:aa`]: 'untrusted' }

test.each([
  { what: 'comes to a new computer', backup: refused, here: {}, after: refused },
  { what: 'replaces a mere meeting as a whole', backup: refusedUnseen, here: met, after: refusedUnseen },
  { what: 'of an earlier version comes too', backup: distrusted, here: met, after: distrusted },
  { what: 'leaves a later confirmation alone', backup: refused, here: confirmed, after: confirmed },
  { what: 'made here since outlives a confirmation', backup: confirmed, here: refused, after: refused },
  { what: 'of an earlier version, made here, outlives a meeting', backup: met, here: distrusted, after: distrusted },
])('a refusal $what', async ({ backup, here, after }) => {
  useSettings.getState().patch({ omemoDeviceTrust: here })
  await takeDecisions(backup)
  expect(useSettings.getState().omemoDeviceTrust).toEqual(after)
})

test('what a friend’s list has only since the backup isn’t known, unless he is new himself or it was confirmed', async () => {
  const [since, his] = ['boris@kavinta.test:8', 'clara@kavinta.test:9']
  const here = { ...met, [`roster:${since}`]: 'blind', [`roster:${his}`]: 'blind' }
  useSettings.getState().patch({ omemoDeviceTrust: here })
  await takeDecisions(met)
  expect(useSettings.getState().omemoDeviceTrust).toEqual({ ...met, [`roster:${his}`]: 'blind' })
  const decided = { ...here, [`roster:${since}`]: 'verified' }
  useSettings.getState().patch({ omemoDeviceTrust: decided })
  await takeDecisions(met)
  expect(useSettings.getState().omemoDeviceTrust).toEqual(decided)
})

test.each<{ what: string; here: Record<string, string>; after: Record<string, string> }>([
  { what: 'distrusted by itself', here: {}, after: met },
  { what: 'refused', here: { [`refused:${device}`]: '1700000000000' }, after: refused },
])('a phone that a thief took off the list, $what since, doesn’t make his device known', async ({ here, after }) => {
  const thief = 'boris@kavinta.test:8'
  const listed = { [`roster:${thief}`]: 'blind', [`${thief}:fp:bb`]: 'blind', [`${device}:fp:aa`]: 'untrusted' }
  useSettings.getState().patch({ omemoDeviceTrust: { ...listed, ...here } })
  await takeDecisions(met)
  expect(useSettings.getState().omemoDeviceTrust).toEqual({ ...after, [`${thief}:fp:bb`]: 'blind' })
})

test('a device that was confirmed after the backup isn’t refused again by it', () => {
  expect(withRefusals(refused, {})).toEqual(met)
  expect(withRefusals(refused, { [device]: 1700000000000 })).toEqual(refused)
})
