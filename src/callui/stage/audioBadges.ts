import type { IconName } from '@/look/icons/Icon'

/** Why somebody isn't heard. */
export interface AudioFlags {
  micMuted?: boolean
  deafened?: boolean
  locallyMuted?: boolean
  moderated?: boolean
}

interface AudioBadge {
  icon: IconName
  label: string
  kind: 'mic' | 'deaf' | 'moderated' | 'local'
}

const BADGES: readonly [keyof AudioFlags, AudioBadge][] = [
  ['micMuted', { icon: 'mic-off', label: 'Микрофон выключен', kind: 'mic' }],
  ['deafened', { icon: 'headphones-off', label: 'Звук каюты выключен', kind: 'deaf' }],
  ['moderated', { icon: 'shield', label: 'Микрофон ограничен главой пространства', kind: 'moderated' }],
  ['locallyMuted', { icon: 'speaker-off', label: 'Заглушён у вас', kind: 'local' }],
]

export const audioBadges = (flags: AudioFlags): AudioBadge[] =>
  BADGES.flatMap(([flag, badge]) => (flags[flag] === true ? [badge] : []))

export const audioBadgeLabel = (flags: AudioFlags): string =>
  audioBadges(flags)
    .map(({ label }) => label)
    .join(', ')

/** `muted` is what older records call the microphone. */
export const participantAudioFlags = (person: AudioFlags & { muted?: boolean }): AudioFlags => ({
  micMuted: person.micMuted ?? person.muted,
  deafened: person.deafened,
  locallyMuted: person.locallyMuted,
  moderated: person.moderated,
})
