import { randomUUID } from 'node:crypto'
import { talkOverRestart } from './support/restart'
import { expectAllHear, gather, speakUp, test } from './support/voiceRoom'

test('a restart of the server ends neither the talk and the song in a cabin, nor the call of a group', async ({
  people,
  space,
}) => {
  test.setTimeout(600_000)
  const [anna, boris, vera, gleb] = await people('anna', 'boris', 'vera', 'gleb')
  const group = `club-${randomUUID()}@groups.kavinta.test`
  const callers = await gather([vera, gleb], group)
  for (const caller of callers) await speakUp(caller, group)
  await expectAllHear(callers)
  await talkOverRestart([anna, boris], space)
  await expectAllHear(callers)
})
