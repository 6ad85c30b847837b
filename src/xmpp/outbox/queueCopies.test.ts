import { expect, test } from 'vitest'
import { AT_ONCE, type OutboxItem, outboxKey } from '@/xmpp/outbox/outboxItems'
import { openQueueCopies } from '@/xmpp/outbox/queueCopies'

const text = (id: string): OutboxItem => ({
  id,
  to: 'boris@a.test',
  body: id,
  ts: 1,
  state: AT_ONCE,
  attempts: 0,
  wireAttempted: false,
})

async function openTwoTabs() {
  const disk = new Map<string, string>()
  const storage = {
    getItem: (key: string) => disk.get(key) ?? null,
    setItem: (key: string, value: string) => void disk.set(key, value),
    removeItem: (key: string) => void disk.delete(key),
  } as unknown as Storage
  let record: unknown
  const database = {
    async change(_key: string, change: (stored: unknown) => unknown) {
      await new Promise((done) => setTimeout(done, 5))
      record = change(record) ?? record
      await new Promise((done) => setTimeout(done, 5))
    },
  }
  const open = async () => {
    const copies = openQueueCopies('anna@a.test', storage, database)
    await copies.newest
    return copies
  }
  return { here: await open(), there: await open(), disk, record: () => record }
}

test('a text that another tab wrote during a write, and that is withdrawn here, stays in neither copy', async () => {
  const { here, there, disk, record } = await openTwoTabs()
  const [first, second] = [text('m1'), text('m2')]
  here.save([first])
  await Promise.resolve() // its write has begun
  there.save([...there.follow([]), second])
  here.follow([first])
  await Promise.all([here.kept(), there.kept()])
  here.save([first])
  await here.kept()
  expect(record()).toMatchObject({ items: [{ id: 'm1' }] })
  expect([...disk.values()].join()).not.toContain('"m2"')
})

test('what another tab writes as the queue is emptied is in both copies', async () => {
  const { here, there, disk, record } = await openTwoTabs()
  const [first, second, third] = [text('m1'), text('m2'), text('m3')]
  here.save([first])
  await here.kept()
  here.empty()
  there.save([...there.follow([]), second])
  here.save([...here.follow([]), third])
  await Promise.all([here.kept(), there.kept()])
  expect(record()).toMatchObject({ items: [{ id: 'm2' }, { id: 'm3' }] })
  expect([...disk.values()].join()).toContain('"m2"')
})

test('what a tab with an earlier version has sent stays gone, though it tells nobody what it had heard of', async () => {
  const { here, there, disk } = await openTwoTabs()
  const [first, second] = [text('m1'), text('m2')]
  here.save([first])
  disk.delete(outboxKey('anna@a.test'))
  expect(here.follow([first])).toEqual([])
  there.save([second])
  expect(here.follow([])).toMatchObject([{ id: 'm2' }])
})

test('what was sent stays gone, also when a tab writes that had heard of nothing for a while', async () => {
  const { here, there, disk } = await openTwoTabs()
  const [first, second] = [text('m1'), text('m2')]
  here.save([first])
  there.follow([])
  there.save([])
  expect(here.follow([first])).toEqual([])
  disk.set(outboxKey('anna@a.test'), JSON.stringify([{ ...second, heard: {} }]))
  expect(here.follow([])).toMatchObject([{ id: 'm2' }])
})
