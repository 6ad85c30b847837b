/*
 * Lays out the call window in many states side by side, inside frames of a chosen screen size. An
 * entry of the table holds only what differs from a base call and a fresh view; `OneCall` merges
 * these layers, has `callCardOf` turn them into a card and renders either the bar or the full
 * window. Group calls take another path: a room snapshot is made up for 1, 3 and 10 people and
 * passed through `groupCallPeople`. The actions handed to the windows do nothing, so pressing
 * their buttons leaves the made-up calls as they are.
 */
import { useState } from 'react'
import type { RoomCallSnapshot } from '@/cabinmedia/voice/roomCallSnapshot'
import { GroupCallCard } from '@/callui/group/GroupCallCard'
import { GroupVoiceButtons } from '@/callui/group/GroupCallOverlay'
import { groupCallPeople } from '@/callui/group/groupCallPeople'
import { newCallView } from '@/callui/callView'
import { AudioOutputPicker } from '@/callui/pickers/AudioOutputPicker'
import type { CallSession } from '@/calls/lifecycle/callSession'
import type { CallActions } from '@/callui/window/callActions'
import { CallBar } from '@/callui/window/CallBar'
import { CallCard } from '@/callui/window/CallCard'
import { callCardOf } from '@/callui/window/callCard'
import { PeerPhoto } from '@/callui/window/CallPicture'
import { Card } from '@/look/controls/Card'
import { Choice } from '@/look/controls/Choice'

/**
 * Width and height in CSS pixels; the keys also serve as values of `size` in the address.
 * Everything but `desktop` is marked as mobile, the lying phone included.
 */
const SIZES = {
  phone: { label: 'Телефон', width: 390, height: 844 },
  desktop: { label: 'Компьютер', width: 1280, height: 800 },
  lying: { label: 'Телефон на боку', width: 844, height: 390 },
}
type Size = keyof typeof SIZES

/**
 * The base under each one-to-one state. An entry that leaves out `state` or `direction`, as the
 * first one does, shows an outgoing audio call that is still being proposed.
 */
const CALL: CallSession = {
  id: 'call',
  peerJid: 'boris@kavinta.test',
  direction: 'outgoing',
  media: ['audio'],
  state: 'proposing',
  startedAt: 0,
}

/**
 * `call` and `view` are patches laid over the base call and a fresh view, so name only the fields
 * that matter. `title` is the caption and also the React key, and must therefore be unique.
 */
interface State {
  title: string
  call: Partial<CallSession>
  view?: Partial<ReturnType<typeof newCallView>>
  poor?: boolean
  /**
   * Left out, the peer gets the default name in `OneCall`; the last entry sets a long one to
   * strain the layout.
   */
  name?: string
  /** Shrunk. */
  bar?: boolean
}

/**
 * `as const` keeps the literal type, so the object still fits the call's `state` union when it is
 * spread into an entry.
 */
const ACTIVE = { state: 'active' } as const
/**
 * Marks a call that has already been up. The table uses `connecting` twice: without this view it
 * is the first connection, with it a connection that was lost.
 */
const TALKED = { everActive: true, code: '688 278' }

const STATES: State[] = [
  {
    title: 'Звоним',
    call: { note: 'Разрешите микрофон: запрос рядом с адресной строкой или в окне системы' },
  },
  { title: 'Там звонит', call: { state: 'ringing' }, view: { micOn: false } },
  { title: 'Там ответили', call: { state: 'ringing', answeredAt: 1 } },
  { title: 'Там ответили, полоса', call: { state: 'ringing', answeredAt: 1 }, bar: true },
  { title: 'У него новое устройство', call: { state: 'ringing', silentDevice: true } },
  { title: 'Звонят нам', call: { state: 'ringing', direction: 'incoming' } },
  { title: 'Звонят с видео', call: { state: 'ringing', direction: 'incoming', media: ['audio', 'video'] } },
  { title: 'Соединение', call: { state: 'connecting' } },
  { title: 'На линии', call: ACTIVE, view: TALKED },
  { title: 'Функции', call: ACTIVE, view: { ...TALKED, fanOpen: true } },
  { title: 'Добавить участника', call: ACTIVE, view: { ...TALKED, inviteOpen: true } },
  { title: 'Слабая связь', call: ACTIVE, view: TALKED, poor: true },
  { title: 'Связь потеряна', call: { state: 'connecting' }, view: TALKED },
  {
    title: 'Камера ждёт',
    call: { ...ACTIVE, videoPending: true },
    view: { ...TALKED, camOn: true, fanOpen: true },
  },
  { title: 'С экраном', call: ACTIVE, view: { ...TALKED, camOn: true, sharing: true } },
  { title: 'Полоса', call: ACTIVE, view: TALKED, bar: true },
  { title: 'Полоса, связь слабая', call: ACTIVE, view: { ...TALKED, micOn: false }, poor: true, bar: true },
  { title: 'Конец', call: { state: 'ended' }, view: { everActive: true, lingering: true } },
  { title: 'Не ответили', call: { state: 'ended', error: 'Не ответили' }, view: { lingering: true } },
  {
    title: 'Только новое устройство',
    call: {
      state: 'failed',
      silentDevice: true,
      error: 'Нет доверенных устройств собеседника. Откройте «Устройства OMEMO» и сверьте отпечаток с собеседником.',
    },
  },
  { title: 'Занято', call: { state: 'failed', error: 'Собеседник сейчас в другом звонке' } },
  {
    title: 'Ошибка',
    call: { state: 'failed', iceState: 'failed', error: 'Связь не восстановилась за 30 с' },
    view: { reportOpen: true },
  },
  {
    title: 'Длинные слова',
    call: { state: 'failed', error: 'Нет ответа на запрос микрофона. Разрешите доступ и позвоните снова' },
    name: 'Константин Константинопольский-Заболоцкий из экспедиции',
  },
]

/**
 * Reading any property gives a function that does nothing, so the windows can call whichever
 * action they like without a list of them here.
 */
const act = new Proxy({} as CallActions, { get: () => () => {} })
/**
 * Fixed levels in place of live sound: the peer is at half, one's own voice is silent.
 */
const voices = { readLevel: () => 0.5, readMyLevel: () => 0 }
const query = new URLSearchParams(location.search)

/** The window of a call in every state; `size` and `call` in the address show one of them alone. */
export function Calls() {
  const [size, setSize] = useState<Size>((query.get('size') as Size | null) ?? 'phone')
  const { width, height } = SIZES[size]
  return (
    <Card title="Звонок">
      <Choice
        label="Окно"
        value={size}
        onChange={setSize}
        options={Object.entries(SIZES).map(([id, { label }]) => ({ id: id as Size, label }))}
      />
      <div className="book-calls">
        {STATES.map((state) => (
          <figure key={state.title}>
            <figcaption>{state.title}</figcaption>
            <div
              className="book-window"
              data-mobile={size === 'desktop' ? undefined : '1'}
              style={{ width, height, '--app-h': `${height}px` } as object}
            >
              {state.bar && <OneCall state={state} phone={size !== 'desktop'} />}
              <div
                hidden={state.bar}
                className={`call-veil${state.call.state === 'ended' ? ' call-over' : ''}`}
                style={{ animation: 'none' }}
              >
                {!state.bar && <OneCall state={state} phone={size !== 'desktop'} />}
              </div>
            </div>
          </figure>
        ))}
        {[1, 3, 10].map((count) => (
          <figure key={count}>
            <figcaption>Звонок группы, {count}</figcaption>
            <div
              className="book-window"
              data-mobile={size === 'desktop' ? undefined : '1'}
              style={{ width, height, '--app-h': `${height}px` } as object}
            >
              <div className="call-veil" style={{ animation: 'none' }}>
                <GroupCallCard
                  name="Поход на Эльбрус"
                  room="group@kavinta.test"
                  people={groupCallPeople(groupCall(count), [], 'anna@kavinta.test', 7)}
                  reportOpen={false}
                  act={{ toggleReport() {}, minimize() {}, callIn() {}, leave() {} }}
                  voice={<GroupVoiceButtons micOn />}
                />
              </div>
            </div>
          </figure>
        ))}
      </div>
    </Card>
  )
}

/**
 * Nine names, which together with oneself make up the largest group shown, ten. A larger count
 * would need more names here, since `slice` stops at the end of the list.
 */
const NICKS = ['Борис', 'Вера', 'Глеб', 'Дарья', 'Евгений Александрович', 'Жанна', 'Зоя', 'Игорь', 'Клара']

/**
 * `count` includes oneself, so there are `count - 1` peers, and their states go round in threes.
 * For 1 the list is empty; for 3 it holds Борис as active and Вера as failed; for 10 each state
 * occurs three times. The streams have no tracks.
 */
const groupCall = (count: number): RoomCallSnapshot => ({
  room: 'group@kavinta.test',
  myNick: 'Анна',
  micOn: true,
  peers: NICKS.slice(0, count - 1).map((nick, i) => ({
    nick,
    state: (['active', 'failed', 'connecting'] as const)[i % 3]!,
    stream: new MediaStream(),
  })),
})

/**
 * Mounted once per state: for a bar it stands directly in the frame while the veil is hidden,
 * otherwise inside the veil.
 */
function OneCall({ state: { call, view, poor, bar, name = 'Борис Петров' }, phone }: { state: State; phone: boolean }) {
  // Later spreads win, and `call` is merged on its own so that a patch keeps the other base
  // fields. For "Камера ждёт" the state turns from `proposing` to `active` and `videoPending` is
  // added, while the peer and the audio-only `media` stay. A missing `view` spreads to nothing.
  const card = callCardOf(
    { ...newCallView(), ...view, call: { ...CALL, ...call } },
    {
      name,
      quality: poor ? 'poor' : 'good',
      myName: 'Анна',
      myLevel: 7,
      peerLevel: 12,
      flipInRow: phone,
      canShare: true,
      canChangeShare: true,
      canInvite: true,
      canReport: true,
      canMinimize: true,
    },
  )
  // The bar takes only the card and the actions; voices, photo and output picker belong to the
  // full window.
  if (bar) return <CallBar card={card} act={act} />
  return (
    <CallCard
      card={card}
      act={act}
      voices={voices}
      picture={<PeerPhoto name={name} peer={card.peer} />}
      output={<AudioOutputPicker />}
    />
  )
}
