import { callState, expect, talk, test, withPhone } from './support/callJourney'

test.use({ voiceOwner: true })

test('of two devices the one that called last has the voice, and a cut line ends its call', async ({
  people,
  space,
}) => {
  test.slow()
  const [anna, boris, clara] = await people('anna', 'boris', 'clara')
  const [phone, there] = await Promise.all([withPhone(anna), withPhone(boris)])
  await talk(there, phone, anna)
  const desk = await withPhone(anna)
  await desk.evaluate((jid) => void window.calls.startOutgoing(jid, ['audio']), clara.jid)
  await expect.poll(() => phone.evaluate(() => window.heard.toasts)).toEqual(['Разговор продолжен в другом месте'])
  for (const page of [phone, there]) await expect.poll(() => callState(page)).toBe('none')

  await desk.evaluate(() => window.calls.hangup())
  await talk(there, phone, anna)
  await space.control('cut', boris.jid)
  const toast = 'Не удалось подтвердить голосовую сессию. Подключитесь снова'
  await expect.poll(() => there.evaluate(() => window.heard.toasts)).toEqual([toast])
  expect(await callState(there)).toBe('none')
})
