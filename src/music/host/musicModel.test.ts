import fc from 'fast-check'
import { expect, test } from 'vitest'
import { tries } from '@/core/testing/tries'
import { handMusicTo, claimMusic, successorOf } from '@/music/host/hostProtocol'
import { nextSong, pauseMusic, queueSong, resumeMusic } from '@/music/host/memberCommands'
import { evening, modelRoom, type ModelPerson, queueOf, song } from '@/music/testing/modelRoom'
import { hasHost, isHost, musicHead, musicPlan } from '@/music/host/musicParty'
import { emptyMusicState } from '@/music/timeline/hostActions'
import { MAX_REVISION } from '@/music/wire/musicMessage'

/** What sounds at somebody's, and when it began by the true time. */
function hears({ page, clock }: ModelPerson): { id: string; startAt: number } | null {
  const { target } = musicPlan(page!.party, 'r')
  return target && { id: target.track.id, startAt: target.startAtLocalMs - clock }
}

/** How far apart the same song sounds, in ms; endless when not everybody hears it. */
function spread(people: readonly ModelPerson[]): number {
  const heard = people.map(hears)
  if (heard.every((one) => one === null)) return 0
  if (!heard.every((one) => one?.id === heard[0]?.id)) return Infinity
  const starts = heard.map((one) => one!.startAt)
  return Math.max(...starts) - Math.min(...starts)
}

let songs = 0
const doings = {
  adds: ({ page, nick }) => page && queueSong(page.party, song(`${nick}${songs++}`, nick)),
  claims: ({ page }) => page && claimMusic(page.party),
  pauses: ({ page }) => page && pauseMusic(page.party),
  resumes: ({ page }) => page && resumeMusic(page.party),
  skips: ({ page }) => page && nextSong(page.party),
  reloads: (person) => {
    person.crash()
    person.enter()
  },
  crashes: (person) => person.crash(),
  enters: (person) => person.page ?? person.enter(),
  loses: (person) => person.loseLine(),
  regains: (person) => person.regainLine(),
  async leaves(person) {
    const { page } = person
    if (!page) return
    await handMusicTo(page.party, successorOf(page.party)).catch(() => {})
    if (person.page === page) person.leave()
  },
} satisfies Record<string, (person: ModelPerson) => unknown>

const step = fc.record({
  who: fc.nat(3),
  does: fc.constantFrom(...(Object.keys(doings) as (keyof typeof doings)[])),
  wait: fc.constantFrom(0, 30, 300, 1500, 12_000, 70_000),
})

test('whatever happens in an evening, it ends with one host, one queue and one sound', async () => {
  const evenings = fc.asyncProperty(
    fc.integer({ min: 2, max: 4 }),
    fc.array(step, { maxLength: 8 }),
    fc.nat(),
    async (n, steps, seed) => {
      const room = modelRoom(seed)
      const people = ['Яна', 'анна', 'Борис', 'Ёж'].slice(0, n).map((nick) => new room.Person(nick))
      for (const person of people) person.enter()
      await room.pass(2000)
      for (const { who, does, wait } of steps) {
        const outcome = doings[does](people[who % n]!)
        if (outcome instanceof Promise) outcome.catch(() => {})
        await room.pass(wait)
      }
      await room.pass(1000)
      for (const person of people) if (!person.page) person.enter()
      for (const person of people) person.regainLine()
      await room.pass(75_000)
      if (!people.some(({ page }) => hasHost(page!.party))) void claimMusic(people[0]!.page!.party)
      await room.pass(5000)

      const states = people.map(({ page }) => page!.party.state)
      expect(people.filter(({ page }) => isHost(page!.party))).toHaveLength(1)
      expect(new Set(states.map((state) => `${state?.dj} ${state?.rev}`)).size).toBe(1)
      expect(new Set(people.map((person) => queueOf(person)?.join())).size).toBe(1)
      expect(spread(people)).toBeLessThan(80)
    },
  )
  await fc.assert(evenings, tries(120))
})

test('two people add a song to a new cabin in the same moment: all hear the same one, and the other is next', async () => {
  const { room, people, party } = await evening('Анна', 'Борис', 'Вера')
  const added = [0, 1].map((index) => queueSong(party(index), song(`s${index}`, '?')))
  await room.pass(6000)
  await Promise.all(added)
  for (const person of people) expect(queueOf(person)?.toSorted()).toEqual(['s0', 's1'])
  expect(spread(people)).toBeLessThan(60)
  expect(people.filter(({ page }) => isHost(page!.party))).toHaveLength(1)
})

test('two start the music within a moment: each song is in the queue, and nobody reads that it failed', async () => {
  for (let seed = 0; seed < 200; seed++) {
    const room = modelRoom(seed)
    const people = ['Анна', 'Борис'].map((nick) => new room.Person(nick))
    for (const person of people) person.enter()
    await room.pass(3000)
    for (const { page } of people) claimMusic(page!.party).catch(() => {})
    await room.pass(seed * 2)
    const outcomes: string[] = []
    for (const { page, nick } of people) {
      void queueSong(page!.party, song(nick, nick)).then(
        () => outcomes.push('done'),
        (error: Error) => outcomes.push(error.message),
      )
      await room.pass((seed % 20) * 10)
    }
    await room.pass(10_000)
    expect([seed, ...outcomes]).toEqual([seed, 'done', 'done'])
    for (const person of people) expect(queueOf(person)?.toSorted()).toEqual(['Анна', 'Борис'])
  }
})

test('who was without a line while all the others left, and came back, brings them the music that she still knows', async () => {
  const { room, people, party } = await evening('Анна', 'Борис', 'Вера')
  void queueSong(party(1), song('s', 'Борис'))
  await room.pass(3000)
  const [anna, boris, vera] = people as [ModelPerson, ModelPerson, ModelPerson]
  vera.loseLine()
  for (const person of [boris, anna]) {
    void doings.leaves(person)
    await room.pass(8000)
  }
  for (const person of [anna, boris]) person.enter()
  await room.pass(8000)
  vera.regainLine()
  await room.pass(30_000)
  expect(people.map(queueOf)).toEqual([['s'], ['s'], ['s']])
  expect(people.filter(({ page }) => isHost(page!.party))).toHaveLength(1)
  expect(spread(people)).toBeLessThan(80)
})

test('the host begins anew while somebody else only listens: she hears the song to its end, and sees none after it', async () => {
  const { room, people, party } = await evening('Анна', 'Борис')
  const [anna, boris] = people as [ModelPerson, ModelPerson]
  anna.isInVoice = false
  void queueSong(party(1), song('s', 'Борис'))
  await room.pass(8000)
  boris.crash()
  await room.pass(3000)
  boris.enter()
  await room.pass(60_000)
  expect(hears(anna)?.id).toBe('s')
  await room.pass(120_000)
  expect(people.map(queueOf)).toEqual([undefined, undefined])
})

test('all but one who only listens go while she has no line, and one of them comes back: the song ends for her, too', async () => {
  const { room, people, party } = await evening('Анна', 'Борис', 'Вера')
  const [anna, boris, vera] = people as [ModelPerson, ModelPerson, ModelPerson]
  anna.isInVoice = false
  void queueSong(party(1), song('s', 'Борис'))
  await room.pass(8000)
  anna.loseLine()
  boris.leave()
  vera.leave()
  await room.pass(8000)
  vera.enter()
  anna.regainLine()
  await room.pass(400_000)
  expect([anna, vera].map(queueOf)).toEqual([undefined, undefined])
})

test('the host leaves: nobody hears a gap or a jump. He comes back, and the next one reloads: the queue is there', async () => {
  const { room, people, party } = await evening('Анна', 'Борис', 'Вера')
  void queueSong(party(0), song('s', '?'))
  await room.pass(10_000)
  const [anna, ...others] = people
  const before = others.map(hears)
  void doings.leaves(anna!)
  for (let tenth = 0; tenth < 50; tenth++) {
    await room.pass(100)
    for (const [index, person] of others.entries()) {
      expect(hears(person)?.id).toBe('s')
      expect(Math.abs(hears(person)!.startAt - before[index]!.startAt)).toBeLessThan(60)
    }
  }
  expect(isHost(party(1))).toBe(true)
  anna!.enter()
  await room.pass(4000)
  expect(queueOf(anna!)).toEqual(['s'])
  expect(spread(people)).toBeLessThan(60)

  doings.reloads(people[1]!)
  await room.pass(4000)
  expect(people.map(queueOf)).toEqual([['s'], ['s'], ['s']])
  expect(people.map(({ page }) => isHost(page!.party))).toEqual([true, false, false])
})

test('the last host leaves: silence, and who takes the music over goes on from there', async () => {
  const { room, people, party } = await evening('Анна', 'Борис')
  void queueSong(party(0), song('s', '?'))
  await room.pass(21_000)
  void handMusicTo(party(0), '')
  await room.pass(60_000)
  expect(people.map(hears)).toEqual([null, null])
  void claimMusic(party(1))
  await room.pass(5000)
  expect(spread(people)).toBeLessThan(60)
  expect(musicHead(party(1))!.positionMs).toBeGreaterThan(20_000)
  expect(musicHead(party(1))!.positionMs).toBeLessThan(27_000)
})

test('the host comes out of a tunnel as a listener, and one press silences everybody', async () => {
  const { room, people, party } = await evening('Анна', 'Борис', 'Вера')
  void queueSong(party(0), song('s', '?'))
  await room.pass(5000)
  people[0]!.loseLine()
  await room.pass(70_000)
  expect(isHost(party(1))).toBe(true)
  people[0]!.regainLine()
  await room.pass(10_000)
  expect(spread(people)).toBeLessThan(60)
  await Promise.all([pauseMusic(party(0)), room.pass(2000)])
  expect(people.map(({ page }) => page!.party.state!.paused)).toEqual([true, true, true])
  expect(people.map(hears)).toEqual([null, null, null])
})

test('somebody hosts with the last revision there is and goes: the others still have their music', async () => {
  const { room, people, party } = await evening('Анна', 'Борис', 'Вера')
  const last = { ...emptyMusicState('Вера', MAX_REVISION, 0), queue: [song('s', 'Вера')] }
  for (const at of [0, 1]) party(at).state = last
  people[2]!.leave()
  await room.pass(60_000)
  void claimMusic(party(0)).catch(() => {})
  await room.pass(3000)
  void queueSong(party(1), song('t', '?'))
  await room.pass(5000)
  expect(people.slice(0, 2).map(queueOf)).toEqual([
    ['s', 't'],
    ['s', 't'],
  ])
  expect(party(1).state!.rev).toBeLessThan(100)
})
