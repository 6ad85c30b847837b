import { expect, test } from 'vitest'
import { act, claimMusic } from '@/music/host/hostProtocol'
import {
  hearCommand,
  moveSong,
  nextSong,
  pauseMusic,
  playSong,
  previousSong,
  proposeSong,
  queueSong,
  removeSong,
  removeWish,
  seekMusic,
} from '@/music/host/memberCommands'
import { isHost, isHostSilent, musicHead } from '@/music/host/musicParty'
import { evening, queueOf, song } from '@/music/testing/modelRoom'
import type { MusicCommand } from '@/music/wire/musicMessage'

/** Anna hosts three songs; the first one begins to sound. */
async function concert() {
  const all = await evening('Анна', 'Борис')
  const { room, party } = all
  void claimMusic(party(0))
  await room.pass(500)
  const songs = ['a', 'b', 'c'].map((id) => song(id, 'Анна'))
  void act(party(0), { kind: 'queue', queue: songs }, { kind: 'play', index: 0 })
  await room.pass(2000)
  const cur = () => party(0).state!.cur
  return { ...all, cur }
}

test('a listener steers through the host; of two quick presses the first one counts', async () => {
  const { room, party, people, cur } = await concert()
  void nextSong(party(1))
  await room.pass(1000)
  expect(cur()).toBe(1)
  const press = (id: string, op: MusicCommand['op'], more = {}) =>
    hearCommand(party(0), 'Борис', { id, by: 'Чужое', op, ...more })
  press('c1', 'play', { index: 2 })
  await room.pass(300)
  press('c2', 'play', { index: 0 })
  expect(cur()).toBe(2)
  await room.pass(100)
  press('c2', 'play', { index: 0 })
  expect(cur()).toBe(0)
  await room.pass(900)
  press('c1', 'play', { index: 2 })
  expect(cur()).toBe(0)

  // Songs come as they come, and under the name of whoever sends them.
  press('s1', 'add', { track: song('d', 'Чужое') })
  press('s2', 'add', { track: song('e', 'Чужое') })
  press('s3', 'add', { track: song('e', 'Чужое') })
  expect(queueOf(people[0]!)).toEqual(['a', 'b', 'c', 'd', 'e'])
  expect(party(0).state!.queue.at(-1)!.by).toBe('Борис')
  void removeSong(party(1), 'd')
  await room.pass(1000)
  expect(queueOf(people[1]!)).toEqual(['a', 'b', 'c', 'e'])
})

test('"previous" begins a song again that has played for a while', async () => {
  const { room, party, cur } = await concert()
  void playSong(party(0), 1)
  await room.pass(5500)
  void previousSong(party(0))
  await room.pass(3500)
  expect(cur()).toBe(1)
  void previousSong(party(0))
  expect(cur()).toBe(0)
  void seekMusic(party(1), 60_000)
  await room.pass(1000)
  expect(musicHead(party(0))!.positionMs).toBeGreaterThan(59_999)
})

test('only the host arranges the queue and the wishes', async () => {
  const { room, party, people } = await concert()
  await expect(moveSong(party(1), 'a', 1)).rejects.toThrow('Сначала включите TREsic')
  void moveSong(party(0), 'a', 1)
  void moveSong(party(0), 'c', 1)
  await room.pass(1000)
  expect(queueOf(people[1]!)).toEqual(['b', 'a', 'c'])
  expect(party(1).state!.cur).toBe(1)

  await expect(proposeSong(party(1), 'песня', '')).rejects.toThrow('Нужна ссылка, начинающаяся с http')
  void proposeSong(party(1), 'https://a.test/x', 'Песня')
  await room.pass(1000)
  for (const index of [0, 1]) expect(party(index).state!.wishes).toMatchObject([{ title: 'Песня', by: 'Борис' }])
  await expect(removeWish(party(1), 'w')).rejects.toThrow('Сначала включите TREsic')
  void removeWish(party(0), party(0).state!.wishes[0]!.id)
  await room.pass(1000)
  expect(party(1).state!.wishes).toEqual([])
})

test('a song reaches the queue although the host leaves just then; a full queue says so', async () => {
  const { room, party, people } = await concert()
  const added = queueSong(party(1), song('d', '?'))
  people[0]!.crash()
  await room.pass(120_000)
  await added
  expect(queueOf(people[1]!)).toEqual(['a', 'b', 'c', 'd'])

  const many = Array.from({ length: 40 }, (_, index) => song(`s${index}`, ''))
  void act(party(1), { kind: 'queue', queue: many })
  await expect(queueSong(party(1), song('x', ''))).rejects.toThrow('В очереди уже 40 треков')
  people[0]!.enter()
  await room.pass(3000)
  await expect(queueSong(party(0), song('x', ''))).rejects.toThrow('В очереди уже 40 треков')
})

test('without a host nothing can be steered', async () => {
  const { party } = await evening('Анна')
  await expect(pauseMusic(party(0))).rejects.toThrow('Сначала включите TREsic')
})

test('the host’s page dies: who presses gets another host in a quarter of a minute, and a host who is there stays it', async () => {
  const { room, party, people } = await concert()
  for (let at = 0; at < 3; at++) void playSong(party(1), 1) // only the first one counts, and is answered
  await room.pass(20_000)
  expect(isHost(party(0))).toBe(true)

  people[0]!.crash()
  void pauseMusic(party(1))
  await room.pass(6000)
  expect(isHostSilent(party(1))).toBe(true)
  await room.pass(9500)
  void pauseMusic(party(1))
  expect([isHost(party(1)), party(1).state!.paused]).toEqual([true, true])
})
