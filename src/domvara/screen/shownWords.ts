import { personSettings } from '@/domvara/people/personSettings'
import type { ShuttleChannel, ShuttleParticipant } from '@/domvara/state/records'

export const CHANNEL_KIND_LABELS: Readonly<Record<ShuttleChannel['kind'], string>> = {
  voice: 'Голос',
  watch: 'Музыка',
}

/** The user's own word for a person comes before the name. */
export const shownName = ({ self, name, peerId }: Pick<ShuttleParticipant, 'self' | 'name' | 'peerId'>): string =>
  (!self && personSettings(peerId).nickname) || name

export const firstLetter = (name: string): string => (Array.from(name)[0] ?? '').toUpperCase()
