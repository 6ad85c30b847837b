import { expect, onTestFinished, test } from 'vitest'
import { reactionsOf } from '@/core/session/reactions'
import type { TestDevice } from '@/shell/testing/device'
import { moveIn } from '@/shell/testing/family'
import { pass, simulate } from '@/shell/testing/simulation'

const GROUP = 'dacha'

/** In a group where Boris lets everybody read, and Anna hasn't let Clara yet. */
async function group() {
  onTestFinished(simulate())
  const family = await moveIn({ anna1: 'phone', boris1: 'phone', clara1: 'phone' })
  await family.confirmAll()
  await family.meetInGroups()
  const [anna, boris, clara] = family.devices as [TestDevice, TestDevice, TestDevice]
  const room = family.jidOf(anna, GROUP)
  const lets = (people: TestDevice[]) =>
    anna.does(({ saveRoomRecipients }) =>
      saveRoomRecipients(
        anna.person.jid,
        room,
        people.map(({ person }) => person.jid),
      ),
    )
  lets([boris])
  const ask = async (words: string) => {
    const id = family.write(boris, GROUP, words)
    await pass(3000)
    return id
  }
  const textOn = (device: TestDevice, id: string) => family.shown(device, GROUP).find((text) => text.id === id)!
  const react = async (id: string) => {
    anna.does(({ toggleReaction }) => toggleReaction(room, textOn(anna, id), '👍'))
    await pass(3000)
  }
  /** Anna's hands, as somebody sees them. */
  const hands = (device: TestDevice, ...ids: string[]) =>
    ids.map((id) => reactionsOf(textOn(device, id), anna.person.jid).length)
  const leaving: string[] = []
  anna.onWritten = (stanza) => {
    if (stanza.includes('kind="reactions"')) leaving.push(stanza)
  }
  return { family, anna, boris, clara, lets, ask, react, hands, leaving }
}

test('whoever is let in gets the reactions that were sent without him, also after a restart', async () => {
  const { anna, boris, clara, lets, ask, react, hands, leaving } = await group()
  const [going, taken] = [await ask('Кто едет?'), await ask('Кто не едет?')]
  for (const id of [going, taken, taken]) await react(id)
  expect([hands(boris, going, taken), hands(clara, going, taken)]).toEqual([
    [1, 0],
    [0, 0],
  ])
  await anna.close('closed')
  await anna.open()
  await pass(10_000)
  leaving.length = 0
  lets([boris, clara])
  await pass(20_000)
  expect([hands(boris, going, taken), hands(clara, going, taken)]).toEqual([
    [1, 0],
    [1, 0],
  ])
  const all = leaving.length
  lets([boris])
  lets([boris, clara])
  await pass(20_000)
  expect([all, leaving.length]).toEqual([1, 1])
})

test('a new device gets them once it is confirmed', async () => {
  const { family, anna, boris, clara, lets, ask, react, hands, leaving } = await group()
  lets([boris, clara])
  const fresh = family.add('clara2', 'web')
  await fresh.open()
  await pass(10_000)
  await family.confirm(boris, clara.person)
  await family.confirm(fresh, boris.person)
  const going = await ask('Кто едет?')
  await react(going)
  expect([hands(clara, going), hands(fresh, going), leaving.length]).toEqual([[1], [0], 1])
  await family.confirm(anna, clara.person)
  await pass(20_000)
  expect([hands(fresh, going), leaving.length]).toEqual([[1], 2])
})
