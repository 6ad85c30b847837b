import { readFileSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { type Cast, peerOf, ROOM } from './cast'
import type { Change, Device, PickedFile } from './device'
import { edited, type Finding, overclaims, repeats, type Written } from './ledger'
import { type Random, seededRandom } from '@/core/testing/seededRandom'
import type { Row } from './readRows'
import type { Witness } from './witness'

/** Everybody writes numbered texts until there are enough. */
export interface Writing {
  written: Written[]
  /** Bubbles that claimed too much, or stood there twice, along the way. */
  noticed(): Finding[]
  begin(device: Device): void
  /** The device writes one more text, and its page is killed while that is on its way. */
  dieWriting(device: Device, random: Random): Promise<void>
  /** What a person does who sees these rows: sends again what has failed. */
  lookAt(device: Device, chat: string, rows: readonly Row[]): Promise<void>
  /** Resolves when that share of the texts is written; with false when it never will be. */
  reaches(share: number): Promise<boolean>
  /** Something went wrong with the run itself: nobody goes on. */
  abandon: (error: unknown) => void
  /** Resolves when all have stopped; throws what the run was abandoned for. */
  ended(): Promise<void>
}

const NUMBERED = /^\w+ [\w-]+$/

const FILES: readonly PickedFile[] = [
  { name: 'дача.png', mimeType: 'image/png', buffer: readFileSync('docs/main-screen.png') },
  { name: 'список.txt', mimeType: 'text/plain', buffer: Buffer.from('хлеб, соль, спички\n'.repeat(2000)) },
]
const FILE_SHARE = 0.08
const CHANGE_SHARE = 0.3
/** Further up, a new text moves the rows away under the mouse. */
const ROWS_AT_HAND = 10

/** Mostly people write now and then, sometimes several lines at once. */
const betweenTexts = (random: Random) => (random.next() < 0.3 ? random.between(0, 100) : random.between(300, 1500))

export function startWriting(cast: Cast, witness: Witness, texts: number, seed: number): Writing {
  const written: Written[] = []
  const noticed = new Map<string, Finding>()
  const writers: Promise<void>[] = []
  const counts = new Map<string, number>()
  const problems: unknown[] = []
  /** Written, or just being typed. */
  let begun = 0

  const abandon = (error: unknown) => void problems.push(error)
  const notice = (finding: Finding) => noticed.set(`${finding.kind} ${finding.reader} ${finding.id}`, finding)
  const nextText = (writer: string) => {
    begun++
    counts.set(writer, (counts.get(writer) ?? 0) + 1)
    return `${writer} ${counts.get(writer)}`
  }

  const lookAt: Writing['lookAt'] = async (device, chat, rows) => {
    overclaims(device.name, rows, witness).forEach(notice)
    for (const row of rows.filter(({ state }) => state.startsWith('Не отправилось'))) {
      const failed = written.find(({ text }) => text === row.text)
      if (failed) failed.again = true
      await device.sendAgain(chat, row)
    }
  }

  async function write(device: Device, chat: string, how: (text: string) => ReturnType<Device['write']>) {
    const text = nextText(device.name)
    const { at, rows } = await how(text)
    written.push({ writer: device.name, text, at, inRoom: chat === ROOM })
    repeats(device.name, rows, (shown) => NUMBERED.test(shown)).forEach(notice)
    await lookAt(device, chat, rows)
    return rows
  }

  /** Changes one of the last texts. */
  async function change(device: Device, chat: string, rows: readonly Row[], random: Random) {
    const isOwn = ({ text, mine }: Row) => mine && text.startsWith(`${device.name} `) && NUMBERED.test(text)
    const row = rows.slice(-ROWS_AT_HAND).findLast((each) => isOwn(each) && random.next() < 0.5)
    const meant = written.find(({ text }) => text === row?.text)
    if (!row || !meant) return
    const how = random.pick<Change>(['delete', 'react', { edit: edited(row.text) }])
    if (!(await device.change(chat, row, how)) || how === 'react') return
    meant.id = row.id
    if (how === 'delete') meant.deleted = true
    else meant.text = how.edit
  }

  async function sendFile(device: Device, chat: string, file: PickedFile) {
    begun++
    const { at, rows, id } = await device.sendFile(chat, file)
    written.push({ writer: device.name, text: `file ${id}`, at, inRoom: chat === ROOM, id, again: true })
    await lookAt(device, chat, rows)
  }

  /** Its texts count once they have reached the server. */
  async function writeAsCarol(): Promise<void> {
    const { name } = cast.carol
    const text = nextText(name)
    const id = await cast.carol.write(text)
    if (id) written.push({ writer: name, text, at: Date.now(), inRoom: true, id })
    else begun--
  }

  function keepWriting(writeOne: (random: Random) => Promise<void>): void {
    const random = seededRandom(seed * 100 + writers.length)
    const loop = async () => {
      for (; begun < texts && problems.length === 0; await pause(betweenTexts(random))) await writeOne(random)
    }
    writers.push(loop().catch(abandon))
  }

  function begin(device: Device): void {
    let chat = ROOM
    keepWriting((random) => {
      if (random.next() < 0.15) chat = chat === ROOM ? peerOf(device) : ROOM
      if (random.next() < FILE_SHARE) return sendFile(device, chat, random.pick(FILES))
      return write(device, chat, (text) => device.write(chat, text)).then((rows) =>
        random.next() < CHANGE_SHARE ? change(device, chat, rows, random) : undefined,
      )
    })
  }

  cast.devices.forEach(begin)
  keepWriting(async (random) => {
    await writeAsCarol()
    await pause(random.between(0, 2000))
  })

  return {
    written,
    noticed: () => [...noticed.values()],
    begin,
    lookAt,
    abandon,
    async dieWriting(device, random) {
      const chat = random.pick([ROOM, peerOf(device)])
      await write(device, chat, (text) => device.writeAndDie(chat, text, random.between(0, 12) ** 2))
    },
    async reaches(share) {
      while (begun < texts * share && problems.length === 0) await pause(50)
      return problems.length === 0
    },
    async ended() {
      await Promise.all(writers)
      if (problems.length > 0) throw problems[0]
    },
  }
}
