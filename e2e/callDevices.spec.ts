import { callState, expect, test, withPhone } from './support/callJourney'
import { vouchForContact, vouchForOwnDevices } from './support/trust'

test('both devices of a person ring, and the one that isn’t answered falls silent, also for others who call', async ({
  people,
}) => {
  test.slow()
  const [anna, boris, clara] = await people('anna', 'boris', 'clara')
  const [caller, first] = await Promise.all([withPhone(anna), withPhone(boris)])
  const second = await boris.opens()
  const ready = second.waitForEvent('console', (line) => line.text().includes('MARKER|OMEMO_READY'))
  await withPhone(boris, second)
  const id = /"deviceId":(\d+)/.exec((await ready).text())![1]!
  const other = await withPhone(clara)
  await caller.getByRole('button', { name: boris.name }).click()
  await first.getByRole('button', { name: anna.name }).click()
  await Promise.all([vouchForContact(caller, [id]), vouchForOwnDevices(first, [id])])

  await caller.evaluate((jid) => void window.calls.startOutgoing(jid, ['audio']), boris.jid)
  for (const page of [first, second]) await expect.poll(() => callState(page)).toBe('ringing')
  await first.evaluate(() => window.calls.acceptIncoming())
  await expect.poll(() => callState(second)).toBe('none')
  await expect.poll(() => callState(caller)).toBe('active')
  await expect(second.getByText('Пропущенный звонок')).toHaveCount(0)

  await other.evaluate((jid) => void window.calls.startOutgoing(jid, ['audio']), boris.jid)
  await expect
    .poll(() => other.evaluate(() => window.heard.states.at(-1)))
    .toContain('Собеседник сейчас в другом звонке')
  await expect.poll(() => callState(second), { timeout: 2000 }).toBe('none')
  expect(await callState(first)).toBe('active')
})
