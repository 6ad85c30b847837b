import { expectAllHear, gather, newCabin, speakUp, test } from './support/voiceRoom'

test.describe.configure({ mode: 'serial' }) // four people are four pages and twelve ends of connections

test('four people in a room hear each other', async ({ people }) => {
  test.slow()
  const room = newCabin()
  const members = await gather(await people('anna', 'boris', 'vera', 'gleb'), room)
  await Promise.all(members.map((member) => speakUp(member, room)))
  await expectAllHear(members)
})
