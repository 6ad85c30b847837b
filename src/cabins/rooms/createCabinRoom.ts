import { rememberRoom } from '@/cabins/catalog/roomCatalog'
import { isFourDigitPin } from '@/cabins/catalog/sealedCatalog'
import { noteCabinName } from '@/cabins/invites/ownCabinNames'
import { bookmarkCabin } from '@/cabins/rooms/bookmarkCabin'
import { CabinEntryError, joinMusicRoomMuc, musicRoomJidFor, NAMELESS_CABIN, roomInfo } from '@/cabins/rooms/cabinRooms'
import { abandonRoom, forgetUnfinished, noteUnfinished } from '@/cabins/rooms/unfinishedRooms'
import { perAccount } from '@/core/account/perAccount'
import { errorText } from '@/core/errorText'
import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'
import { captureSession } from '@/xmpp/client/captureSession'
import { xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { KEYS_ELSEWHERE, keysPlace } from '@/xmpp/client/keysElsewhere'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { whileConnected } from '@/xmpp/client/whileConnected'
import { upsertBookmark } from '@/xmpp/rooms/bookmarks'
import { CABIN_HISTORY } from '@/xmpp/rooms/cabinMemory'
import { destroyRoom as destroyMusicRoom } from '@/xmpp/rooms/lastingRooms'
import { myMucAffiliation } from '@/xmpp/rooms/roomState'

export { destroyMusicRoom }

const ROOM_CONFIG = 'http://jabber.org/protocol/muc#roomconfig'
const HISTORY_LENGTH = 'muc#roomconfig_historylength'
const CREATING_MS = 60_000
const NO_LINE = 'Каюта не создана: нет сети'

const creatingMusicRooms = perAccount(() => new Set<string>())
/** Its creation began within the last minute. */
export const isCreatingMusicRoom = (jid: string): boolean => creatingMusicRooms().has(bareJid(jid))

const setRoomContactName = (jid: string, name: string): void => useSession.getState().setContactName(bareJid(jid), name)

/** Closes a new room to all but its members. The cabin's own name stays off the server. */
async function configureMusicRoom(room: string, maxUsers: number | undefined): Promise<void> {
  const client = getXmpp()
  if (!client) throw new Error('Нет сети')
  const values = {
    FORM_TYPE: ROOM_CONFIG,
    'muc#roomconfig_roomname': NAMELESS_CABIN,
    'muc#roomconfig_persistentroom': '1',
    'muc#roomconfig_publicroom': '0',
    'muc#roomconfig_membersonly': '1',
    ...(maxUsers && { 'muc#roomconfig_maxusers': String(maxUsers) }),
    'muc#roomconfig_passwordprotectedroom': '0',
    'muc#roomconfig_whois': 'anyone',
    'muc#roomconfig_changesubject': '0',
    'muc#roomconfig_enablearchiving': '0',
    'muc#roomconfig_mam': '0',
    [HISTORY_LENGTH]: String(CABIN_HISTORY),
  }
  await submit(client, room, values)
  log.info('music', 'room configured', { jid: room })
}

async function submit(client: XmppClient, room: string, values: Readonly<Record<string, string>>): Promise<void> {
  const fields = Object.entries(values).map(([name, value]) => xml('field', { var: name }, xml('value', {}, value)))
  const form = xml('x', { xmlns: NS.DATA_FORMS, type: 'submit' }, ...fields)
  const query = xml('query', { xmlns: NS.MUC_OWNER }, form)
  await client.iqCaller.request(xml('iq', { type: 'set', to: room, id: makeId('mcfg') }, query))
}

const lengthened = perAccount(() => new Set<string>())

/** Cabins that an earlier version made forget all but their last 20 texts and read marks. Their owner ends that. */
export async function lengthenHistory(room: string): Promise<void> {
  const client = getXmpp()
  if (!client || myMucAffiliation(room) !== 'owner' || lengthened().has(room)) return
  lengthened().add(room) // once: a service may allow less
  try {
    const question = xml('iq', { type: 'get', to: room, id: makeId('mcfg') }, xml('query', { xmlns: NS.MUC_OWNER }))
    const answer = await client.iqCaller.request(question)
    const form = answer.getChild('query', NS.MUC_OWNER)?.getChild('x', NS.DATA_FORMS)
    const field = form?.getChildren('field').find(({ attrs }) => attrs.var === HISTORY_LENGTH)
    if (!field || Number(field.getChildText('value')) >= CABIN_HISTORY) return
    await submit(client, room, { FORM_TYPE: ROOM_CONFIG, [HISTORY_LENGTH]: String(CABIN_HISTORY) })
  } catch (error) {
    log.info('room', 'the cabin goes on forgetting early', { room, error })
  }
}

/** Makes a cabin that nobody but the user may enter yet; answers its room. */
export async function createMusicRoom(
  typedName: string,
  pin?: string,
  { maxUsers }: { maxUsers?: number } = {},
): Promise<string> {
  const name = typedName.trim()
  if (!name) throw new Error('Укажите название каюты')
  if (pin && !isFourDigitPin(pin)) throw new Error('Пинкод – 4 цифры')
  if (keysPlace().elsewhere) throw new Error(KEYS_ELSEWHERE) // it couldn't be entered here, nor anybody invited
  const room = musicRoomJidFor()
  const { client, account, sameConnection, sameAccount } = captureSession()
  if (client?.status !== 'online') throw new Error(NO_LINE)

  // Until its form arrives a new room is open to everybody: whatever happens before, it must not stay.
  noteUnfinished(account, room)
  let made = false
  const makeClosed = async () => {
    // Before there is a room: a connection that dies in silence afterwards would cost it its name and its PIN.
    await rememberRoom(room, name, undefined, pin).catch((error: unknown) =>
      log.warn('room', 'catalog save failed', { error }),
    )
    if (!sameConnection()) throw new Error('Сеанс сменился')
    const creating = creatingMusicRooms()
    creating.add(room)
    setTimeout(() => creating.delete(room), CREATING_MS)
    await joinMusicRoomMuc(room, pin)
    made = roomInfo(room).occupants.length > 0 // a join also ends when the server stays silent
    if (!sameConnection()) throw new Error('Сеанс сменился')
    await configureMusicRoom(room, maxUsers)
  }
  try {
    await whileConnected(client, makeClosed(), NO_LINE)
  } catch (error) {
    log.info('room', 'room config skipped', { jid: room, e: errorText(error) })
    await abandonRoom(account, room)
    if (error instanceof CabinEntryError) throw error
    throw new Error(made ? 'Каюту не удалось закрыть. Попробуйте ещё раз.' : NO_LINE, { cause: error })
  }
  forgetUnfinished(account, room)
  if (!sameAccount()) throw new Error('Сеанс сменился')
  setRoomContactName(room, name)
  void bookmarkCabin(room, async () => {
    await noteCabinName(room, name, pin) // the user's other devices look for it once they see the bookmark
    await upsertBookmark(room, NAMELESS_CABIN, true)
  })
  log.info('room', 'каюта создана', { jid: room, locked: Boolean(pin) })
  return room
}
