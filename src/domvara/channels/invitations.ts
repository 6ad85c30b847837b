import { russianOrder } from '@/core/russianOrder'
import { sendInvitation } from '@/domvara/ports'
import type { LobbyEntry, ShuttleChannel, ShuttleServer } from '@/domvara/state/records'
import { hasRight } from '@/domvara/state/roles'
import { getShuttleState } from '@/domvara/state/shuttleState'
import { DONE, NEED_HIGHER_ROLE, refused, type ShuttleResult } from '@/domvara/state/shuttleResult'

const LOBBY_FRESH_MS = 15_000

export function domvaraInviteText(server: ShuttleServer | null, name: string): string {
  if (!server)
    return 'Шаттл пока работает только на этом устройстве: пригласить можно после подключения сервера шаттла.'
  return [
    `Приглашение в семью «${name || server.space}» в Tremzor.`,
    'Откройте Tremzor → Шаттл → «Сервер шаттла» и укажите:',
    `адрес ${server.url}, семья ${server.space}.`,
    'Ключ и секрет сервера скажет тот, кто приглашает (в сообщении их нет).',
  ].join('\n')
}

export const channelLinkText = (
  server: ShuttleServer | null,
  { id, name }: Pick<ShuttleChannel, 'id' | 'name'>,
): string =>
  server
    ? `Каюта «${name}» · семья ${server.space} · ${server.url} · каюта ${id}`
    : `Каюта «${name}» (только на этом устройстве)`

/** Somebody who is online, into the channel that the user is in or names. */
export function inviteToChannel(peerId: string, channelId = getShuttleState().channelId): ShuttleResult {
  if (!hasRight('invite')) return NEED_HIGHER_ROLE
  const { channels, lobby, displayName } = getShuttleState()
  const channel = channels.find(({ id }) => id === channelId)
  if (!channel) return refused('Сначала войдите в каюту.')
  if (!lobby.some((entry) => entry.peerId === peerId)) return refused('Этого человека уже нет в сети.')
  sendInvitation(peerId, { channelId: channel.id, channel: channel.name, from: displayName })
  return DONE
}

/** Who is in which channel, by name. */
export function lobbyByChannel(lobby: readonly LobbyEntry[], now: number): Map<string, LobbyEntry[]> {
  const groups = new Map<string, LobbyEntry[]>()
  for (const entry of lobby.toSorted((a, b) => russianOrder.compare(a.name, b.name))) {
    if (entry.channelId === null || now - entry.lastSeen > LOBBY_FRESH_MS) continue
    groups.set(entry.channelId, [...(groups.get(entry.channelId) ?? []), entry])
  }
  return groups
}
