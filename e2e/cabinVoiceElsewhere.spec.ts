import type { Page } from '@playwright/test'
import { enterRoom, expect, expectAllHear, gather, type Member, newCabin, speakUp, test } from './support/voiceRoom'
import { makeCabin, openCabin } from './support/cabin'
import { enterGroup } from './support/groups'
import { vouchForContact, vouchForOwnDevices } from './support/trust'
import { signInWithKeys } from './support/signIn'

test('whoever is called, calls or enters another room on the phone is no longer heard in the cabin at the desk', async ({
  people,
}) => {
  test.slow()
  const room = newCabin()
  const [anna, boris, vera] = await people('anna', 'boris', 'vera')
  const ids: string[] = []
  const noteId = (page: Page) =>
    page.on('console', (line) => ids.push(...(/OMEMO_READY.*?"deviceId":(\d+)/.exec(line.text())?.slice(1) ?? [])))
  const members = await gather([anna, boris, vera], room, async (page, at) => {
    if (at === 0) noteId(page)
  })
  const [desk, friend, caller] = members as [Member, Member, Member]
  const phone: Member = { page: await anna.opens(), person: anna, nick: anna.name }
  noteId(phone.page)
  await signInWithKeys(phone.page, anna)
  for (const { page } of [friend, caller]) await page.getByRole('button', { name: anna.name }).first().click()
  await desk.page.getByRole('button', { name: boris.name }).first().click()
  await Promise.all([
    ...[friend, caller].map(({ page }) => vouchForContact(page, ids)),
    vouchForOwnDevices(desk.page, ids.slice(1)),
  ])
  await enterRoom(desk, room, [boris.jid])
  await Promise.all([desk, friend].map((member) => speakUp(member, room)))
  await expectAllHear([desk, friend])
  const fallsSilentAtDesk = async () => {
    await expect.poll(() => desk.page.evaluate(() => window.voice.snapshot())).toBeNull()
    await expect(desk.page.getByText('Вы говорите с другого устройства')).toBeVisible()
  }
  const answers = async (from: Member, to: Member) => {
    await from.page.evaluate((jid) => void window.calls.startOutgoing(jid, ['audio']), to.person.jid)
    await expect.poll(() => to.page.evaluate(() => window.calls.current?.state)).toBe('ringing')
    await to.page.evaluate(() => window.calls.acceptIncoming())
    await expect.poll(() => from.page.evaluate(() => window.calls.current?.state)).toBe('active')
    await fallsSilentAtDesk()
  }
  await answers(caller, phone)
  await caller.page.evaluate(() => window.calls.hangup())
  await expect.poll(() => phone.page.evaluate(() => window.calls.current?.state ?? 'none')).not.toBe('active')
  await expect(desk.page.getByText('Вы говорите с другого устройства')).toBeHidden()
  await speakUp(desk, room)
  await expectAllHear([desk, friend])
  await enterGroup(phone.page, `Поход ${anna.name}`)
  await phone.page.getByRole('button', { name: 'Войти в звонок', exact: true }).click()
  await fallsSilentAtDesk()
  const groupOnPhone = () => phone.page.evaluate(() => window.voice.currentRoom)
  expect(await groupOnPhone()).not.toBeNull()
  await expect(desk.page.getByText('Вы говорите с другого устройства')).toBeHidden()
  await speakUp(desk, room)
  await expect.poll(groupOnPhone).toBeNull()
  await expectAllHear([desk, friend])
  await answers(phone, caller)
  await openCabin(desk, await makeCabin([desk]))
  await expect(desk.page.getByText('Вы вошли без микрофона')).toBeVisible()
  expect(await desk.page.evaluate(() => window.voice.isMicOn)).toBe(false)
})
