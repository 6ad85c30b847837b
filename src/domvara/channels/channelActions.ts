import { startCamera } from '@/domvara/ports'
import {
  customChannels,
  installChannels,
  isBuiltInChannel,
  MAX_CUSTOM_CHANNELS,
  saveChannels,
} from '@/domvara/channels/channelList'
import { leaveChannel } from '@/domvara/people/leaveChannel'
import type { ChannelRecord, ShuttleChannel } from '@/domvara/state/records'
import type { ReplicatedValue } from '@/domvara/state/register'
import { registers } from '@/domvara/state/registers'
import { hasRight, myRole } from '@/domvara/state/roles'
import { newShuttleId } from '@/domvara/state/shuttleId'
import { BUILT_IN_CHANNELS, getShuttleState } from '@/domvara/state/shuttleState'
import { DONE, NEED_HIGHER_ROLE, refused, savedOr, type ShuttleResult } from '@/domvara/state/shuttleResult'

const NAME_LENGTH = 40
const STATUS_LENGTH = 80
const MOST_MEMBERS = 99

const NO_CHANNEL = refused('Такой каюты нет.')
const TOO_MANY = refused(`Не больше ${MAX_CUSTOM_CHANNELS} своих кают.`)

const newChannelId = () => `c-${newShuttleId().slice(0, 12)}`
const isFull = () => customChannels().length >= MAX_CUSTOM_CHANNELS

/** Another device may have deleted the channel that the user talks in. */
export function applyChannels(register: ReplicatedValue<readonly ChannelRecord[]>): void {
  const { channelId } = getShuttleState()
  const remains = channelId === null || isBuiltInChannel(channelId) || register.value.some(({ id }) => id === channelId)
  if (!remains) leaveChannel()
  installChannels(register)
}

export async function createChannel(name: string, kind: ShuttleChannel['kind']): Promise<ShuttleResult> {
  if (!hasRight('channels.manage')) return NEED_HIGHER_ROLE
  const called = name.trim().slice(0, NAME_LENGTH)
  if (!called) return refused('Назовите каюту.')
  if (isFull()) return TOO_MANY
  const channel: ChannelRecord = { id: newChannelId(), name: called, kind, status: '', limit: 0, quality: '720p' }
  return savedOr(
    saveChannels([...registers.channels.value, channel]),
    'Каюта создана, но хранилище недоступно – после перезапуска её не будет.',
  )
}

type ChannelPatch = Partial<Omit<ChannelRecord, 'id'>>

function patched(old: ChannelRecord, patch: ChannelPatch): ChannelRecord {
  const { name, kind, status, limit, quality } = { ...old, ...patch }
  const members = Number.isFinite(limit) ? limit : old.limit // an emptied field changes nothing
  return {
    id: old.id,
    name: name.trim().slice(0, NAME_LENGTH) || old.name,
    kind,
    status: status.trim().slice(0, STATUS_LENGTH),
    limit: Math.min(MOST_MEMBERS, Math.max(0, Math.round(members))),
    quality,
  }
}

export async function configureChannel(id: string, patch: ChannelPatch): Promise<ShuttleResult> {
  const isStatus = Object.keys(patch).every((key) => key === 'status')
  if (isStatus ? myRole() === 'guest' : !hasRight('channels.manage')) return NEED_HIGHER_ROLE
  if (!isStatus && isBuiltInChannel(id))
    return refused('Готовые каюты нельзя переименовать – создайте свою или клонируйте.')
  const records = registers.channels.value
  const builtIn = BUILT_IN_CHANNELS.find((channel) => channel.id === id)
  if (records.some((record) => record.id === id))
    void saveChannels(records.map((record) => (record.id === id ? patched(record, patch) : record)))
  else if (builtIn) {
    const { custom: _, ...record } = builtIn
    void saveChannels([...records, patched(record, patch)])
  } else return NO_CHANNEL
  const { channelId, cameraOn } = getShuttleState()
  if (patch.quality && channelId === id && cameraOn) await startCamera()
  return DONE
}

export function cloneChannel(id: string): Promise<ShuttleResult> {
  const clone = (): ShuttleResult => {
    if (!hasRight('channels.manage')) return NEED_HIGHER_ROLE
    const source = getShuttleState().channels.find((channel) => channel.id === id)
    if (!source) return NO_CHANNEL
    if (isFull()) return TOO_MANY
    const { kind, limit, quality } = source
    const name = `${source.name} (копия)`.slice(0, NAME_LENGTH)
    void saveChannels([...registers.channels.value, { id: newChannelId(), name, kind, status: '', limit, quality }])
    return DONE
  }
  return Promise.resolve(clone())
}

/** Of a channel that everybody has, only the status goes. */
export function deleteChannel(id: string): Promise<ShuttleResult> {
  if (!hasRight('channels.manage')) return Promise.resolve(NEED_HIGHER_ROLE)
  if (getShuttleState().channelId === id) leaveChannel()
  void saveChannels(registers.channels.value.filter((record) => record.id !== id))
  return Promise.resolve(DONE)
}
