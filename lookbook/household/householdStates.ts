/*
 * Builds named sample states of the rooms and writes a chosen one into the shared stores. Small
 * builders stack up by spreading: awake, then inside a channel, then as the DJ, then as a
 * listener, with later fields replacing earlier ones. States are functions, so their times are
 * counted from the moment of showing. showHousehold lays the result over the initial values.
 */
import { type ShuttleMediaState, getShuttleMediaState, setShuttleMediaState } from '@/domvara/state/mediaState'
import type { LobbyEntry, ShuttleParticipant, ShuttleState, ShuttleTrack } from '@/domvara/state/records'
import { INITIAL_PLAYBACK, INITIAL_SHUTTLE_STATE, setShuttleState } from '@/domvara/state/shuttleState'
import { madeUpPicture } from './pictures'

/**
 * Taken from the initial state, which the samples leave as it is, so "my" records match selfId in
 * the store.
 */
const ME = INITIAL_SHUTTLE_STATE.selfId
const NAMES = ['Боря', 'Вера', 'Константин Константинович', 'Дедушка']

/**
 * The name doubles as peerId, so names must differ. Fields in more win, because they are spread
 * last.
 */
const person = (name: string, more: Partial<ShuttleParticipant> = {}): ShuttleParticipant => ({
  peerId: name,
  deviceId: `d-${name}`,
  name,
  onAir: false,
  screen: false,
  deafened: false,
  lastSeen: Date.now(),
  self: false,
  ...more,
})
const me = (more: Partial<ShuttleParticipant> = {}) =>
  person('Гость', { peerId: ME, deviceId: 'mine', self: true, ...more })
const track = (id: string, name: string, durationMs: number): ShuttleTrack => ({
  id,
  name,
  durationMs,
  size: 1024 * 1024 * 4.3,
  addedBy: ME,
  kind: 'audio',
})
const queue = [track('a', 'Летний дождь над старым городом.mp3', 214_000), track('b', 'Волны.mp3', 187_000)]
/**
 * The first three names are in 'music' and the fourth is in no channel; only the first is playing
 * something.
 */
const lobby = (): LobbyEntry[] =>
  NAMES.map((name, place) => ({
    peerId: name,
    deviceId: `d-${name}`,
    name,
    channelId: place < 3 ? 'music' : null,
    lastSeen: Date.now() + 3_600_000, // stays as long as it is looked at
    playing: place === 0 ? 'Волны.mp3' : null,
  }))
/**
 * With t0 set 42 seconds back, the track counts as begun that long ago. Overrides come last:
 * 'countdown' moves t0 ten minutes ahead.
 */
const playing = (djId: string, more = {}) => ({
  ...INITIAL_PLAYBACK,
  djId,
  trackId: 'a',
  t0: Date.now() - 42_000,
  paused: false,
  ...more,
})
/**
 * A round lasts five seconds from its start. With startsIn = -1 it has just begun, with -9000 it
 * ended four seconds ago, and with 600_000 it is ten minutes away.
 */
const round = (startsIn: number) => ({
  id: 'r',
  trackId: 'a',
  startsAt: Date.now() + startsIn,
  endsAt: Date.now() + startsIn + 5000,
})
/**
 * Messages are three, two and one minutes old. Ids come from the place in the list, so 'm0' in
 * replyTo means the first line; moving lines means changing these references too.
 */
const chat = (): ShuttleState['chat'] =>
  [
    ['Боря', 'Что включим?', null],
    ['Гость', 'Давайте что-нибудь спокойное, а потом доиграем в мелодию – в прошлый раз не успели.', 'm0'],
    ['Вера', '@Гость, согласна!', 'm1'],
  ].map(([name, text, replyTo], place) => ({
    id: `m${place}`,
    from: name === 'Гость' ? ME : name!,
    deviceId: `d-${name}`,
    name: name!,
    text: text!,
    at: Date.now() - (3 - place) * 60_000,
    replyTo: replyTo ?? null,
  }))

interface HouseholdState {
  title: string
  state: () => Partial<ShuttleState>
  /**
   * Left out where the quiet media state will do.
   */
  media?: () => Partial<ShuttleMediaState>
}

const awake = (): Partial<ShuttleState> => ({
  active: true,
  persisted: true,
  transport: true,
  soundUnlocked: true,
  deviceId: 'mine',
  domvaraName: 'Дом у реки',
  lobby: lobby(),
  link: { mode: 'local', status: 'off', detail: null, server: { space: 'dom', url: 'wss://example.org' } },
})
/**
 * Puts me first among the participants and the others after.
 */
const inside = (...others: ShuttleParticipant[]): Partial<ShuttleState> => ({
  ...awake(),
  channelId: 'general',
  participants: [me(), ...others],
  available: ['a', 'b'],
})
/**
 * The overrides reach the playback alone, not the rest of the state.
 */
const asDj = (more = {}): Partial<ShuttleState> => ({
  ...inside(person('Боря', { onAir: true }), person('Вера', { deafened: true })),
  queue,
  playback: playing(ME, more),
  chat: chat(),
})
/**
 * Same room, but Боря is the DJ, so playback is replaced as a whole and overrides given to asDj
 * would be lost.
 */
const asListener = (): Partial<ShuttleState> => ({ ...asDj(), playback: playing('Боря') })

/** Records as they may come about, for everybody who changes a screen. */
export const householdStates: Record<string, HouseholdState> = {
  asleep: { title: 'Спит', state: () => ({}) },
  outside: { title: 'Вне каюты', state: awake },
  alone: { title: 'Один', state: () => inside() },
  dj: { title: 'Тремзор', state: asDj },
  countdown: { title: 'Старт', state: () => asDj({ t0: Date.now() + 600_000 }) },
  listener: { title: 'Часы сверяются', state: asListener },
  lost: { title: 'Тремзор пропал', state: () => ({ ...asListener(), djLost: true, participants: [me()] }) },
  quizAhead: {
    title: 'Мелодия: до',
    state: () => ({ ...asDj(), quiz: { round: round(600_000), pressed: false, result: null } }),
  },
  quiz: {
    title: 'Мелодия',
    state: () => ({ ...asListener(), quiz: { round: round(-1), pressed: false, result: null } }),
  },
  quizPressed: {
    title: 'Мелодия: нажал',
    state: () => ({ ...asListener(), quiz: { round: round(-1), pressed: true, result: null } }),
  },
  quizDone: {
    title: 'Мелодия: итог',
    state: () => ({
      ...asDj(),
      quiz: { round: round(-9000), pressed: true, result: { winner: 'Вера', title: 'Волны.mp3' } },
    }),
  },
  karaoke: {
    title: 'Караоке',
    // Paused at 42_000 ms, between the lines at 40_000 and 46_000, so the first line stays the
    // current one.
    state: () => ({
      ...asDj({ paused: true, positionMs: 42_000 }),
      lyrics: new Map([
        [
          'a',
          [
            { atMs: 40_000, text: 'Летний дождь над старым городом' },
            { atMs: 46_000, text: 'Смоет следы на песке' },
          ],
        ],
      ]),
    }),
  },
  sleep: { title: 'Таймер сна', state: () => ({ ...asDj(), sleep: { at: Date.now() + 900_000, fadeMs: 30_000 } }) },
  stage: {
    title: 'Камеры и экран',
    // Uses the names as peer ids; the feeds in media below use the same ones, which ties pictures
    // to people.
    state: () => ({
      ...inside(...NAMES.map((name) => person(name, { onAir: name === 'Вера' }))),
      cameraOn: true,
      watching: ['Вера'],
      pointers: [{ id: 'p', owner: 'Вера', x: 0.5, y: 0.5, name: 'Боря', at: Date.now() }],
    }),
    // Makes new moving pictures whenever it is called. Everyone has a camera, with hues 70 degrees
    // apart, and two people also share a screen. One camera and one screen are left unwatched to
    // show that case.
    media: () => ({
      connected: true,
      speaking: ['Вера'],
      peers: new Map(
        NAMES.map((name) => [name, { micOn: name === 'Вера', cameraOn: true, screenOn: name === 'Вера' }]),
      ),
      feeds: [
        ...[ME, ...NAMES].map((peerId, place) => ({
          key: `${peerId}:camera`,
          peerId,
          source: 'camera' as const,
          stream: madeUpPicture(peerId === ME ? 'Я' : peerId, 640, 360, place * 70),
          local: peerId === ME,
          watching: peerId !== 'Боря',
          hasAudio: false,
        })),
        ...['Вера', 'Дедушка'].map((peerId) => ({
          key: `${peerId}:screen`,
          peerId,
          source: 'screen' as const,
          stream: madeUpPicture('Экран', 640, 480, 200),
          local: false,
          watching: peerId === 'Вера',
          hasAudio: true,
        })),
      ],
    }),
  },
  guest: {
    title: 'Гость',
    // Roles are keyed by device id, not by peer id: 'mine' is this device.
    state: () => ({
      ...asListener(),
      roles: new Map([
        ['d-Боря', 'owner'],
        ['mine', 'guest'],
      ] as const),
    }),
  },
  storage: {
    title: 'Без хранилища',
    // The two false values must follow asDj, which brings true for both from awake.
    state: () => ({ ...asDj(), persisted: false, transport: false, notice: 'Таймер сна: музыка остановлена у всех.' }),
  },
  bar: { title: 'Полоса', state: () => ({ ...asDj(), mic: 'talking' }) },
}

/**
 * Read while the module loads, before showHousehold can change the store, so it can serve as the
 * clean base later.
 */
const quietMedia = getShuttleMediaState()

/**
 * An unknown id shows the sleeping state. Starting from the initial values overwrites what the
 * previous sample set; a missing media adds nothing to the quiet base.
 */
export function showHousehold(id: string): void {
  const { state, media } = householdStates[id] ?? householdStates.asleep!
  setShuttleState({ ...INITIAL_SHUTTLE_STATE, ...state() })
  setShuttleMediaState({ ...quietMedia, ...media?.() })
}
