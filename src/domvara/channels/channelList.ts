import { saveShuttle } from '@/domvara/ports'
import type { ChannelRecord, ShuttleChannel } from '@/domvara/state/records'
import { nextReplicated, type ReplicatedValue } from '@/domvara/state/register'
import { registers } from '@/domvara/state/registers'
import { BUILT_IN_CHANNELS, getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'

export const MAX_CUSTOM_CHANNELS = 20

export const isBuiltInChannel = (id: string): boolean => BUILT_IN_CHANNELS.some((channel) => channel.id === id)

export const customChannels = (): readonly ChannelRecord[] =>
  registers.channels.value.filter(({ id }) => !isBuiltInChannel(id))

/** Of a channel that everybody has, only the status can be another. */
function listOf(records: readonly ChannelRecord[]): ShuttleChannel[] {
  const builtIn = BUILT_IN_CHANNELS.map((channel) => ({
    ...channel,
    status: records.find(({ id }) => id === channel.id)?.status ?? '',
  }))
  return [...builtIn, ...records.filter(({ id }) => !isBuiltInChannel(id)).map((own) => ({ ...own, custom: true }))]
}

/** Only `channelActions` and a transport call it: whoever is in a channel that is gone must leave first. */
export function installChannels(register: ReplicatedValue<readonly ChannelRecord[]>): void {
  registers.channels = register
  setShuttleState({ channels: listOf(register.value) })
}

export function saveChannels(records: readonly ChannelRecord[]): Promise<boolean> {
  installChannels(nextReplicated(registers.channels, records, getShuttleState().selfId, Date.now()))
  return saveShuttle()
}
