import { answerMicrophone } from './support/callConditions'
import { callState, expect, listenToCalls, loudness, talk, test, withPhone } from './support/callJourney'
import { confirmDevices } from './support/devices'
import { keysReady, signInWithKeys, untilRemembered } from './support/signIn'

test('who opens the program while he is called hears it; after a crash he calls back at once; signing out says goodbye', async ({
  people,
}) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([withPhone(anna), withPhone(boris)])
  await untilRemembered(there)
  const address = there.url()
  await there.goto('about:blank')
  await here.evaluate((jid) => void window.calls.startOutgoing(jid, ['audio']), boris.jid)
  await expect.poll(() => callState(here)).toBe('ringing')
  await there.goto(address)
  await expect.poll(() => callState(there)).toBe('ringing')
  await there.evaluate(() => window.calls.acceptIncoming())
  await expect.poll(() => callState(here)).toBe('active')

  await Promise.all([keysReady(there), there.reload()])
  await there.evaluate((jid) => void window.calls.startOutgoing(jid, ['audio']), anna.jid)
  await expect.poll(() => callState(here)).toBe('ringing')
  await listenToCalls(there)
  await here.evaluate(() => window.calls.acceptIncoming())
  await expect.poll(() => callState(there)).toBe('active')
  await expect.poll(() => loudness(there)).toBeGreaterThan(0.05)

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

test('a talk is over on both sides as soon as the page of one of them is closed or loads anew', async ({ people }) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([withPhone(anna), withPhone(boris)])
  for (const leave of ['reload', 'close'] as const) {
    await talk(here, there, boris)
    const microphone = await here.evaluateHandle(() => window.calls.streams.local!.getAudioTracks()[0]!)
    const back = leave === 'reload' ? keysReady(there) : undefined
    await (leave === 'reload' ? there.reload() : there.close({ runBeforeUnload: true }))
    await expect.poll(() => callState(here)).toBe('none')
    await back
    expect(await here.evaluate(() => window.heard.states.at(-1))).toBe('ended')
    expect(await microphone.evaluate(({ readyState }) => readyState)).toBe('ended')
  }
})

test('who calls somebody that is talking leaves one missed call in the chat, which a reload keeps', async ({
  people,
}) => {
  test.slow()
  const [anna, boris, vera] = await people('anna', 'boris', 'vera')
  const [here, there, third] = await Promise.all([withPhone(anna), withPhone(boris), withPhone(vera)])
  await third.getByRole('button', { name: boris.name }).click()
  await third.getByLabel('Сообщение', { exact: true }).fill('Ты где?')
  await third.keyboard.press('Enter')
  await confirmDevices(third)
  const row = there.getByRole('button', { name: vera.name })
  await expect(row).toContainText('Ты где?')

  await talk(here, there, boris)
  await third.evaluate((jid) => void window.calls.startOutgoing(jid, ['audio']), boris.jid)
  await expect(row).toContainText('Пропущенный звонок')
  expect(await callState(there)).toBe('active')
  await here.evaluate(() => window.calls.hangup())
  await expect.poll(() => callState(there)).toBe('none')

  await there.reload()
  await expect(row).toContainText('Пропущенный звонок')
  await row.click()
  const chat = there.getByRole('region', { name: vera.name })
  await expect(chat.locator('.msg')).toHaveText([/Ты где\?/, /Пропущенный звонок/])
})
