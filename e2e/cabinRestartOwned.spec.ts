import { talkOverRestart } from './support/restart'
import { test } from './support/voiceRoom'

test.use({ voiceOwner: true })

test('the voices are their devices’ again after a restart of the server', async ({ people, space }) => {
  test.setTimeout(400_000)
  await talkOverRestart(await people('anna', 'boris'), space)
})
