import { realJid } from '@/cabinmedia/mixer/voicePrefs'
import type { CabinMediaState } from '@/cabinmedia/state/cabinMediaState'
import type { RoomCallPeer, RoomCallSnapshot } from '@/cabinmedia/voice/roomCallSnapshot'
import { signalingFailureCode } from '@/cabinmedia/voice/failureCodes'
import type { CompanionPerson } from '@/callui/stage/CompanionStage'
import { nameInRoom } from '@/core/chatprefs/chatName'
import { ofNick } from '@/core/ofNick'
import type { Contact } from '@/core/session/contact'
import { contactByJid, findContact } from '@/core/session/contactList'
import { hasUnconfirmedDevice } from '@/crypto/manager/unconfirmedDevices'
import { roomPeople } from '@/crypto/trust/roomPeople'
import { isConfirmedRoomRecipient } from '@/crypto/trust/roomRecipients'

/** Somebody in the call of a group. */
export interface GroupCallPerson extends CompanionPerson {
  /** His account, where the room tells it. */
  jid: string
  /** His colour in the room, if he chose one. */
  color?: string
  /** In the words of the list. */
  line: string
  failed: boolean
  /** He can't be heard before the user does something about it. */
  waits?: keyof typeof WAITS
}

const WAITS = {
  undecided: 'Ждёт вашего разрешения',
  refused: 'Вы не разрешили связь',
  unconfirmed: 'Новое устройство: сверьте отпечаток',
}

function waitsFor(own: string, room: string, jid: string): GroupCallPerson['waits'] {
  if (!isConfirmedRoomRecipient(own, room, jid))
    return roomPeople(own, room).get(jid) === 'refused' ? 'refused' : 'undecided'
  return hasUnconfirmedDevice(jid) ? 'unconfirmed' : undefined
}

/** How the connection to somebody stands. */
function lineStateText({ state, error }: Pick<RoomCallPeer, 'state' | 'error'>): string {
  if (state === 'active') return 'На линии'
  if (state !== 'failed') return 'Соединение…'
  // He reads that there is a new device whose fingerprint waits for him.
  if (error && signalingFailureCode(error) === 'SIGNALING_REJECTED') return 'Ещё не разрешили связь с вашим устройством'
  return error && /[а-яё]/i.test(error) ? error : 'Нет связи' // what the protocol says is for the report
}

const MUTED = 'Микрофон выкл'

/** The user first, then the others by their nicks. `signals`: what everybody in the room says of his microphone. */
export function groupCallPeople(
  { room, myNick, micOn, peers }: RoomCallSnapshot,
  contacts: readonly Contact[],
  own: string,
  myLevel: number,
  signals: CabinMediaState['people'] = {},
): GroupCallPerson[] {
  const levelOf = (jid: string) => (jid ? contactByJid(contacts, jid)?.profileLevel : undefined)
  const group = findContact(contacts, room)
  const colorOf = (nick: string) => ofNick(group?.mucOccupantColors, nick)
  const me = {
    id: myNick,
    name: `${myNick} (вы)`,
    jid: own,
    color: colorOf(myNick),
    level: myLevel,
    muted: !micOn,
    line: micOn ? 'Микрофон вкл' : MUTED,
    active: true,
    failed: false,
  }
  const others = peers.map((peer) => {
    const { nick, state } = peer
    const jid = group ? realJid(group, nick) : ''
    const failed = state === 'failed'
    const waits = failed && jid !== '' ? waitsFor(own, room, jid) : undefined
    const muted = state === 'active' && ofNick(signals, nick)?.mic === false // earlier versions don't say
    return {
      id: nick,
      name: nameInRoom(room, nick, jid),
      jid,
      color: colorOf(nick),
      level: levelOf(jid),
      muted,
      line: waits ? WAITS[waits] : muted ? MUTED : lineStateText(peer),
      active: state === 'active',
      failed,
      waits,
    }
  })
  return [me, ...others]
}
