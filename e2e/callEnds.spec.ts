import { answerMicrophone } from './support/callConditions'
import { callState, expect, listenToCalls, loudness, test, withPhone } from './support/callJourney'
import { signInWithKeys, untilRemembered } from './support/signIn'

test('a program that has just started rings; who signs out in the middle of a call says goodbye', async ({
  people,
}) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([withPhone(anna), withPhone(boris)])
  await untilRemembered(there)
  const present = there.waitForEvent('console', (line) => line.text().includes('presence sent'))
  await there.reload()
  await present
  await here.evaluate((jid) => void window.calls.startOutgoing(jid, ['audio']), boris.jid)
  await expect.poll(() => callState(there)).toBe('ringing')
  await listenToCalls(there)
  await there.evaluate(() => window.calls.acceptIncoming())
  await expect.poll(() => callState(here)).toBe('active')
  await expect.poll(() => loudness(here)).toBeGreaterThan(0.05)

  await there.evaluate(() => window.calls.setMinimized(true)) // its window covers the program
  await there.getByRole('button', { name: /паспорт/i }).click()
  await there.getByRole('button', { name: 'Выйти' }).click()
  await there.getByRole('dialog').getByRole('button', { name: 'Выйти' }).click()
  await expect.poll(() => callState(here)).toBe('none')
  expect(await here.evaluate(() => window.heard.states.at(-1))).toBe('ended')
})

test('without a microphone nobody rings on, and the caller reads why', async ({ people }) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const page = await anna.opens()
  await answerMicrophone(page, 'refused')
  const [there] = await Promise.all([withPhone(boris), signInWithKeys(page, anna)])
  await listenToCalls(page)
  await page.evaluate((jid) => window.calls.startOutgoing(jid, ['audio']), boris.jid)
  expect(await page.evaluate(() => window.heard.states.at(-1))).toBe('failed: Нет доступа к микрофону')
  await expect.poll(() => there.evaluate(() => window.heard.states)).toEqual(['ringing', 'ended'])
})
