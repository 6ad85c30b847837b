import { callState, expect, loudness, test, withPhone } from './support/callJourney'

test('two people call each other and hear each other', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [there, here] = await Promise.all([withPhone(anna), withPhone(boris)])
  await there.evaluate((jid) => window.calls.startOutgoing(jid, ['audio']), boris.jid)
  await expect.poll(() => callState(here)).toBe('ringing')
  await here.evaluate(() => window.calls.acceptIncoming())
  for (const page of [there, here]) await expect.poll(() => callState(page)).toBe('active')
  expect(await loudness(there)).toBeGreaterThan(0.05)
  expect(await loudness(here)).toBeGreaterThan(0.05)
  await there.evaluate(() => window.calls.hangup())
  for (const page of [there, here]) await expect.poll(() => callState(page)).toBe('none')
})
