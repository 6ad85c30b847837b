import { gatherInCabin, openCabin } from './support/cabin'
import { talkOverRestart } from './support/restart'
import { expectAllHear, type Member, test } from './support/voiceRoom'

test.use({ voiceOwner: true })

test('the voices are their devices’ again after a restart of the server', async ({ people, space }) => {
  test.setTimeout(600_000)
  await talkOverRestart(await people('anna', 'boris'), space)
})

declare global {
  interface Window {
    allowMicrophone?: () => void
  }
}

test('a line that breaks while the browser asks for the microphone only delays the talk', async ({ people, space }) => {
  test.setTimeout(200_000)
  const { room, members } = await gatherInCabin(await people('anna', 'boris'), async (page, at) => {
    if (at === 0) return
    await page.addInitScript(() => {
      const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
      navigator.mediaDevices.getUserMedia = async (wanted) => {
        await new Promise<void>((resolve) => (window.allowMicrophone = resolve))
        navigator.mediaDevices.getUserMedia = open
        return open(wanted)
      }
    })
    await page.reload()
  })
  const [anna, boris] = members as [Member, Member]
  await openCabin(anna, room)
  await openCabin(boris, room)
  await boris.page.waitForFunction(() => window.allowMicrophone)
  const isCut = boris.page.waitForEvent('console', (line) => line.text().includes('socket dropped'))
  await space.control('cut', boris.person.jid)
  await isCut
  await boris.page.evaluate(() => window.allowMicrophone!())
  await expectAllHear([anna, boris])
})
