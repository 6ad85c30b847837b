import { useState } from 'react'
import { publishCabinScreenState, setCabinPerson } from '@/cabinmedia/state/cabinMediaState'
import { useCabinSnapshot } from '@/cabins/list/useCabinSnapshot'
import { applyModerationState, beginModeration } from '@/cabins/moderation/moderationState'
import { type MusicMember, type MusicRoomSnapshot, type MusicTrack, NO_CABIN } from '@/cabins/musicRoomSnapshot'
import { cabinSession } from '@/cabins/ports'
import { CabinScreen } from '@/cabinui/screen/CabinScreen'
import { wireCabinScreens } from '@/cabinui/wiring'
import { applyShellDataset } from '@/core/platform/detect'
import { useSession } from '@/core/session/sessionStore'
import { signal } from '@/core/signal'
import { Card } from '@/look/controls/Card'
import { setMyMucAffiliation } from '@/xmpp/rooms/roomState'
import { LookSwitch } from './LookSwitch'

const ROOM = 'music-5f0c4c5e-0000-4000-8000-000000000000@groups.kavinta.test'
const OWN = 'anna@kavinta.test'

const member = (nick: string, more: Partial<MusicMember> = {}): MusicMember => ({
  nick,
  jid: `${nick}@kavinta.test`,
  isMe: nick === 'anna',
  isDj: false,
  inVoice: true,
  speaking: false,
  muted: false,
  volume: 1,
  ...more,
})

interface State {
  music?: Partial<MusicRoomSnapshot>
  /** Who is filmed. */
  cameras?: readonly string[]
  /** Who shows his screen; the first is watched. */
  screens?: readonly string[]
  silenced?: readonly string[]
  chat?: boolean
  /** They interrupt each other. */
  lively?: boolean
}

const THREE = [member('anna'), member('boris', { speaking: true }), member('vera', { volume: 1.5 })]
const NICKS = ['gleb', 'daria', 'egor', 'zhanna', 'igor', 'константин-константинопольский', 'lev']

const SONGS = ['Река времени', 'Очень длинное название песни, которое никуда не помещается', 'Дом'].map(
  (title, at): MusicTrack => ({
    id: `s${at}`,
    url: '',
    title,
    artist: at === 2 ? '' : 'Сосны',
    durationMs: 200_000 + at * 31_000,
    by: NICKS[at]!,
  }),
)
const concert = (dj: string): Partial<MusicRoomSnapshot> => ({
  members: THREE,
  isDj: dj === 'anna',
  djPresent: true,
  clock: dj === 'anna' ? null : { offsetMs: 0, rttMs: 14, samples: 9, at: 0 },
  state: {
    rev: 3,
    dj,
    t0: 0,
    cur: 0,
    pos: 0,
    paused: false,
    queue: SONGS,
    wishes: [{ id: 'w', url: 'https://a.test/x', title: 'Песня для Веры', by: 'vera', ts: 0 }],
  },
  head: { index: 0, positionMs: 75_000, playing: true, startAt: 0 },
  nowPlaying: { track: SONGS[0]!, loaded: { id: 's0', buffer: {} as AudioBuffer, tags: {}, bytes: 1 } },
})

const STATES: Record<string, State> = {
  'Трое в голосе': { music: { members: [...THREE, member('gleb', { inVoice: false })] } },
  'С чатом': { music: { members: THREE }, chat: true },
  Экраны: { music: { members: THREE }, screens: ['boris', 'vera'] },
  Камеры: { music: { members: THREE }, cameras: ['boris', 'vera'] },
  Полная: {
    music: {
      members: [...THREE, ...NICKS.map((nick, at) => member(nick, { muted: at === 1 }))],
      voicePairs: [
        { nicks: ['boris', 'vera'], state: 'failed' },
        { nicks: ['boris', 'gleb'], state: 'reconnecting' },
        { nicks: ['anna', 'daria'], state: 'connecting' },
      ],
      voiceLink: 'connecting',
    },
    silenced: ['egor'],
    cameras: ['vera'],
  },
  'Все говорят': {
    music: { members: [...THREE, ...NICKS.map((nick) => member(nick))] },
    chat: true,
    lively: true,
  },
  'Десятеро молчат': { music: { members: [...THREE, ...NICKS.map((nick) => member(nick))] }, chat: true },
  'Танцуют десятеро': {
    music: { ...concert('anna'), members: [...THREE, ...NICKS.map((nick) => member(nick))] },
    chat: true,
  },
  'Не в голосе': { music: { members: THREE.map((one) => ({ ...one, inVoice: !one.isMe })), voice: 'off' } },
  Входим: { music: { members: [member('anna', { inVoice: false })], voice: 'joining' } },
  'TREsic у меня': {
    music: {
      ...concert('anna'),
      handoverRequests: ['boris', 'vera'],
      handoverTargets: ['boris', 'vera'].map((nick) => ({ nick, identity: nick })),
      uploads: [
        { id: 'u1', name: 'Новая песня.mp3', phase: 'upload' },
        { id: 'u2', name: 'Список.txt', phase: 'error', error: 'Это не звуковой файл или формат не поддерживается' },
      ],
    },
  },
  'TREsic у другого': {
    music: { ...concert('boris'), handoverFeedback: 'Ведущий получил запрос.', handoverPending: true },
  },
  'TREsic без ведущего': { music: { ...concert('boris'), djPresent: false, nowPlaying: null, head: null } },
  'Микрофон ограничен': {
    music: {
      members: THREE,
      micOn: false,
      error: 'Микрофон пока недоступен: проверьте модерацию каюты',
    },
    silenced: ['anna'],
  },
}

/** A slowly changing picture, since there is no camera. */
function madeUpVideo(hue: number, width = 640, height = 360): MediaStream {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const context = canvas.getContext('2d')!
  const draw = () => {
    const light = context.createLinearGradient(0, 0, width, height)
    light.addColorStop(0, `hsl(${hue} 40% 30%)`)
    light.addColorStop(1, `hsl(${hue + 60} 50% 60%)`)
    context.fillStyle = light
    context.fillRect(0, 0, width, height)
    context.fillStyle = 'rgb(240 220 200)'
    context.beginPath()
    context.arc(width / 2, height * 0.45, height * 0.2, 0, 7)
    context.fill()
  }
  draw()
  setInterval(draw, 500)
  return canvas.captureStream(5)
}

function show({ music = {}, cameras = [], screens = [], silenced = [], lively }: State): void {
  let snapshot: MusicRoomSnapshot = {
    ...NO_CABIN,
    room: ROOM,
    roomName: 'Sonata-7',
    myNick: 'anna',
    voice: 'on',
    micOn: true,
    members: THREE,
    ...music,
  }
  cabinSession.snapshot.connect(() => snapshot)
  const changes = signal()
  cabinSession.on.connect(changes.subscribe)
  if (lively)
    setInterval(() => {
      const speak = (one: MusicMember) => ({ ...one, speaking: Math.random() < 0.2 ? !one.speaking : one.speaking })
      snapshot = { ...snapshot, members: snapshot.members.map(speak) }
      changes.tell()
    }, 100)
  const { voice, micOn, deafened, ptt, notice, error, members } = snapshot
  const inVoice = members.filter((one) => one.inVoice).map(({ nick }) => nick)
  const row = { jid: ROOM, name: 'Sonata-7', inVoice, occupants: members.length, here: true, joining: false }
  const open = { current: ROOM, voice, micOn, deafened, ptt, notice, error }
  useCabinSnapshot.setState({ ...open, rows: [{ ...row, mine: true }], loaded: true })
  const cabin = { jid: ROOM, name: 'Каюта', kind: 'group' as const, mucJoined: true, mucNick: 'anna', unread: 3 }
  const people = members.map(({ nick }, at) => ({ jid: `${nick}@kavinta.test`, name: nick, profileLevel: at * 2 + 1 }))
  useSession.setState({ jid: OWN, conn: 'online', contacts: [cabin, ...people] })
  setMyMucAffiliation(ROOM, 'owner')
  for (const { nick } of members)
    setCabinPerson(ROOM, nick, {
      moderation: true,
      screen: screens.includes(nick),
      mic: nick !== 'gleb',
      deaf: nick === 'daria',
      cam: cameras.includes(nick),
      plat: 'exe',
      robot: false,
      tresic: false,
    })
  const videos = Object.fromEntries(cameras.map((nick, at) => [nick, madeUpVideo(at * 130 + 200)]))
  const watched = screens.length > 0 ? { watchingNick: screens[0]!, stream: madeUpVideo(210, 1280, 720) } : {}
  publishCabinScreenState({ room: ROOM, videos, ...watched })
  beginModeration(OWN, ROOM)
  const rows = members.map(({ nick }) => ({ nick, jid: `${nick}@kavinta.test`, muted: silenced.includes(nick) }))
  applyModerationState({ room: ROOM, compatible: true, generation: 'made up', revision: 1, rows }, OWN, true)
}

/** One state in the whole window. */
export function CabinAlone({ title }: { title: string }) {
  const [state] = useState(() => {
    const wanted = STATES[title] ?? STATES['Трое в голосе']!
    applyShellDataset()
    wireCabinScreens()
    show(wanted)
    return wanted
  })
  const [chatOpen, setChatOpen] = useState(state.chat ?? false)
  return (
    <div className="book-cabin">
      <div hidden>
        <LookSwitch />
      </div>
      <CabinScreen
        chatOpen={chatOpen}
        onToggleChat={() => setChatOpen(!chatOpen)}
        onCloseChat={() => setChatOpen(false)}
        onBack={() => history.back()}
        onChat={() => {}}
      />
    </div>
  )
}

/** Each opens in the whole window, as the program shows it. */
export const Cabins = () => (
  <Card title="Каюта">
    <div className="book-line">
      {Object.keys(STATES).map((title) => (
        <a key={title} href={`?cabin=${encodeURIComponent(title)}`}>
          {title}
        </a>
      ))}
    </div>
  </Card>
)
