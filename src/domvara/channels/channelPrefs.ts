import { saveShuttle } from '@/domvara/ports'
import type { ChannelPrefs } from '@/domvara/state/records'
import { getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'
import { savedOr, type ShuttleResult } from '@/domvara/state/shuttleResult'

const MINUTE_MS = 60_000

export function setChannelPrefs(patch: Partial<ChannelPrefs>): Promise<ShuttleResult> {
  setShuttleState({ channelPrefs: { ...getShuttleState().channelPrefs, ...patch } })
  return savedOr(saveShuttle(), 'Не сохранилось на устройстве.')
}

/** For some minutes, for good with 0, or no longer with null. */
export function muteChannel(id: string, minutes: number | null): Promise<ShuttleResult> {
  const muted = new Map(getShuttleState().channelPrefs.muted)
  if (minutes === null) muted.delete(id)
  else muted.set(id, minutes && Date.now() + minutes * MINUTE_MS)
  return setChannelPrefs({ muted })
}

const without = (list: readonly string[], id: string) => list.filter((other) => other !== id)

export function togglePinnedChannel(id: string): Promise<ShuttleResult> {
  const { pinned } = getShuttleState().channelPrefs
  return setChannelPrefs({ pinned: pinned.includes(id) ? without(pinned, id) : [id, ...pinned] })
}

export function toggleHiddenNames(id: string): Promise<ShuttleResult> {
  const { hiddenNames } = getShuttleState().channelPrefs
  return setChannelPrefs({ hiddenNames: hiddenNames.includes(id) ? without(hiddenNames, id) : [...hiddenNames, id] })
}

export function isChannelMuted({ muted }: Pick<ChannelPrefs, 'muted'>, id: string, now: number): boolean {
  const until = muted.get(id)
  return until === 0 || (until !== undefined && until > now)
}

export function orderChannelsByPins<Channel extends { id: string }>(
  channels: readonly Channel[],
  pinned: readonly string[],
): Channel[] {
  const place = ({ id }: Channel) => (pinned.includes(id) ? pinned.indexOf(id) : pinned.length)
  return channels.toSorted((a, b) => place(a) - place(b))
}
