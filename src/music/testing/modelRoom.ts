import type { MusicTrack } from '@/cabins/musicRoomSnapshot'
import { bareJid } from '@/core/jid'
import { musicHostCandidates } from '@/music/host/hostChoice'
import { type Arrival, joinMusic, type JoinedMusic } from '@/music/host/joinMusic'
import type { SendOptions } from '@/music/host/musicParty'
import type { MusicMessage } from '@/music/wire/musicMessage'

/** Always the same row of numbers from a seed. */
function randomFrom(seed: number): () => number {
  let state = seed
  return () => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648
    return state / 2_147_483_648
  }
}

/** How long the server shows somebody whose page died. */
const HIBERNATION_MS = 60_000

/** A made-up room with its own time: encryption, the way and opening take as long as they do in life. */
export function modelRoom(seed: number) {
  const random = randomFrom(seed)
  const between = (low: number, high: number) => low + random() * (high - low)
  let now = 0
  let counter = 0
  const due: { at: number; order: number; run: () => void }[] = []
  const later = (run: () => void, ms: number) => {
    const task = { at: now + ms, order: counter++, run }
    const index = due.findLastIndex(({ at }) => at <= task.at) + 1
    due.splice(index, 0, task)
    return () => void (task.run = () => {})
  }
  const after = (ms: number) => new Promise<void>((resolve) => later(resolve, ms))

  /** Lets everybody do what he does without waiting. */
  const settle = async () => {
    for (let i = 0; i < 12; i++) await Promise.resolve()
  }
  async function pass(ms: number): Promise<void> {
    const end = now + ms
    await settle()
    while (due[0] && due[0].at <= end) {
      const task = due.shift()!
      now = task.at
      task.run()
      await settle()
    }
    now = end
  }

  const people = new Map<string, Person>()
  const inVoice = () =>
    [...people.values()].filter((person) => person.isShown && person.isInVoice).map(({ nick }) => nick)

  class Person {
    readonly nick: string
    /** Ahead of the true time. */
    readonly clock = between(-9000, 9000)
    /** Encryption takes phones longer. */
    readonly slowness = between(1, 4)
    /** He has a voice there, and doesn't only listen. */
    isInVoice = true
    isShown = false
    isOnline = false
    seesVoice = false
    page: JoinedMusic | null = null
    private hidden = () => {}
    private readonly lastFrom = new Map<string, number>()
    private lastSent = 0

    constructor(nick: string) {
      this.nick = nick
      people.set(nick, this)
    }

    enter(): void {
      this.hidden()
      Object.assign(this, { isShown: true, isOnline: true, seesVoice: true })
      const time = () => now + this.clock
      const voiceNicks = () => (this.seesVoice ? inVoice() : [])
      const page = joinMusic({
        now: time,
        later,
        me: () => this.nick,
        isInVoice: () => this.isInVoice,
        voiceNicks,
        seats: () =>
          musicHostCandidates(voiceNicks(), { nick: this.nick, inVoice: this.isInVoice, exe: false }, () => false),
        identityOf: (nick) => (voiceNicks().includes(nick) ? `${nick}@test/page` : undefined),
        listeners: () => [...people.values()].filter((one) => one.isShown && one !== this).map(({ nick }) => nick),
        send: (message, options) => this.send(page, message, options),
        changed() {},
      })
      this.page = page
      page.followPeople()
      const tick = () => {
        if (this.page !== page) return
        page.tick()
        later(tick, 1000)
      }
      later(tick, between(0, 1000))
    }

    private async send(page: JoinedMusic, message: MusicMessage, options: SendOptions = {}): Promise<void> {
      const { to, isWanted, onLeaving } = options
      const demandLine = () => {
        if (!this.isOnline || this.page !== page) throw new Error('Нет сети')
      }
      demandLine()
      await after(between(15, 60) * this.slowness)
      demandLine()
      if (isWanted?.() === false) throw new Error('Участники или ведущий сменились. Запрос отменён.')
      onLeaving?.()
      this.lastSent = Math.max(this.lastSent, now + between(15, 40))
      later(() => {
        for (const person of people.values())
          if (person !== this && (!to || to === person.nick)) person.receive(this.nick, message, Boolean(to))
      }, this.lastSent - now)
    }

    receive(from: string, message: MusicMessage, isPrivate: boolean): void {
      const { page } = this
      if (!page || !this.isOnline) return
      const arrives = now + between(15, 40)
      // Messages of one sender are opened in their order.
      const opened = Math.max(this.lastFrom.get(from) ?? 0, arrives + between(15, 50) * this.slowness)
      this.lastFrom.set(from, opened)
      const arrival: Arrival = {
        at: arrives + this.clock,
        ...(isPrivate && { private: { peer: bareJid(`${from}@test`), direct: false } }),
      }
      later(() => this.page === page && page.hear(from, message, arrival), opened - now)
    }

    loseLine(): void {
      if (!this.isOnline) return
      Object.assign(this, { isOnline: false, seesVoice: false })
      this.page?.lineLost()
      this.hidden = later(() => (this.isShown = false), HIBERNATION_MS)
    }

    regainLine(): void {
      if (this.isOnline || !this.page) return
      this.hidden()
      Object.assign(this, { isOnline: true, isShown: true })
      void this.page.lineBack().catch(() => {})
      later(() => (this.seesVoice = this.isOnline), 700)
    }

    /** The page is gone without a word. */
    crash(): void {
      if (!this.page) return
      this.loseLine()
      this.page.end()
      this.page = null
    }

    leave(): void {
      this.crash()
      this.hidden()
      this.isShown = false
    }
  }

  return { pass, Person, people, trueTime: () => now }
}

export type ModelRoom = ReturnType<typeof modelRoom>
export type ModelPerson = InstanceType<ModelRoom['Person']>

export const song = (id: string, by: string): MusicTrack => ({
  id,
  url: `https://a.test/${id}`,
  title: id,
  artist: '',
  durationMs: 180_000,
  by,
})

export const queueOf = ({ page }: ModelPerson) => page!.party.state?.queue.map(({ id }) => id)

/** These people have entered a room where nothing plays yet. */
export async function evening(...nicks: string[]) {
  const room = modelRoom(nicks.length)
  const people = nicks.map((nick) => new room.Person(nick))
  for (const person of people) person.enter()
  await room.pass(3000)
  return { room, people, party: (index: number) => people[index]!.page!.party }
}
