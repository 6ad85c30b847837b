/*
 * Measures whether a large store of old encryption keys slows the sending of a text to a small
 * group. The same steps run in two sittings, one with the keys as they are and one with the old
 * ones taken out first.
 */
import { member, sendTime, smallGroup, startGroup } from './bigGroup'
import { anna, annasAddress, type Desk } from './desk'
import { untilUncovered } from './probes'
import { ratioRow, type Row, RUNS } from './row'

/** The keys that only time brings: those of read messages, and sessions with others. */
const isOld = (name: string) => name.startsWith('keycache') || name.startsWith('session:')

const sendTimes = (desk: Desk, fresh: boolean): Promise<number[]> =>
  desk.measure(async ({ space, files, run }) => {
    await space.addPeople([member, anna])
    if (fresh) {
      const { snapshot } = files.omemoLoad(annasAddress) as { snapshot: Record<string, unknown> }
      // Entries under other names go back unchanged. This happens before the program runs, so it
      // starts with the smaller store.
      files.omemoSave(annasAddress, Object.fromEntries(Object.entries(snapshot).filter(([name]) => !isOld(name))))
    }
    return run(async ({ page }) => {
      await untilUncovered(page)
      await startGroup(space, page, smallGroup)
      const times: number[] = []
      // The group is started once, and all the sends of a sitting go to it, two for each of the
      // usual runs.
      for (let round = 0; round < 2 * RUNS; round++) times.push(await sendTime(page, smallGroup))
      return times
    })
  })

/** Writes with the keys of a year, and with hardly any. */
export async function quickSend(desk: Desk): Promise<Row[]> {
  const aged = await sendTimes(desk, false)
  const fresh = await sendTimes(desk, true)
  const what = 'writes a text with the keys of a year: Enter until it is on the wire'
  return [ratioRow({ what, beside: 'fresh keys', unit: 'ms', most: 1.5 }, aged, fresh)]
}
