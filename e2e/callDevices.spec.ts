import { callState, expect, loudness, test, withPhone } from './support/callJourney'
import type { Someone } from './support/journey'
import { caughtUp, keysReady } from './support/signIn'
import { vouchForContact, vouchForOwnDevices } from './support/trust'

/** Also tells under which number others know its keys. */
async function phoneOf(person: Someone) {
  const page = await person.opens()
  const ready = keysReady(page)
  await withPhone(person, page)
  return { page, id: /"deviceId":(\d+)/.exec((await ready).text())![1]! }
}

test('both devices of a person ring, and the one that isn’t answered falls silent, also for others who call', async ({
  people,
  space,
}) => {
  test.slow()
  const [anna, boris, clara] = await people('anna', 'boris', 'clara')
  const [caller, other, { page: first, id }] = await Promise.all([withPhone(anna), withPhone(clara), phoneOf(boris)])
  const { page: second, id: secondId } = await phoneOf(boris)
  for (const page of [caller, other]) await page.getByRole('button', { name: boris.name }).click()
  await first.getByRole('button', { name: anna.name }).click()
  await Promise.all([
    ...[caller, other].map((page) => vouchForContact(page, [id, secondId])),
    vouchForOwnDevices(first, [secondId]),
  ])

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
  await expect.poll(() => callState(second)).toBe('none')
  expect(await callState(first)).toBe('active')

  // After a break of the caller's connection the call still belongs to the device that took it.
  const back = caughtUp(caller)
  await space.control('cut', anna.jid)
  await back
  await caller.evaluate(() => window.calls.setCamOn(true))
  await expect.poll(() => first.evaluate(() => window.calls.current?.remoteVideo)).toBe(true)

  // Both are picked up in the same moment: one gets the call, the other is free again.
  await caller.evaluate(() => window.calls.hangup())
  await expect.poll(() => callState(first)).toBe('none')
  for (let time = 1; time <= 4; time++) {
    await caller.evaluate((jid) => void window.calls.startOutgoing(jid, ['audio']), boris.jid)
    for (const page of [first, second]) await expect.poll(() => callState(page)).toBe('ringing')
    await Promise.all([first, second].map((page) => page.evaluate(() => void window.calls.acceptIncoming())))
    await expect.poll(() => callState(caller)).toBe('active')
    const both = () => Promise.all([first, second].map(callState)).then((states) => states.toSorted())
    await expect.poll(both).toEqual(['active', 'none'])
    await expect.poll(() => loudness(caller)).toBeGreaterThan(0.05)
    await caller.evaluate(() => window.calls.hangup())
    await expect.poll(both).toEqual(['none', 'none'])
  }
  const toasts = await Promise.all([first, second].map((page) => page.evaluate(() => window.heard.toasts)))
  expect(new Set(toasts.flat())).toEqual(new Set(['Разговор продолжен в другом месте']))
})
