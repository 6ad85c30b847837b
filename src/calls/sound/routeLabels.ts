import { getHeadsetKind, sound } from '@/calls/sound/routeState'

type RouteIcon = 'headphones-bt' | 'headphones-wire' | 'earpiece' | 'speaker-loud'

/* What a button says that switches the loudspeaker on or off. */

const onSpeaker = <T>(headset: T, ear: T, other: T): T =>
  sound.route !== 'speaker' ? other : getHeadsetKind() ? headset : ear

export const callRouteActionTitle = (): string => onSpeaker('Звук в наушники', 'Звук в ухо', 'Включить громкую связь')

const ICONS: Record<string, RouteIcon> = {
  bt: 'headphones-bt',
  wired: 'headphones-wire',
  speaker: 'speaker-loud',
}
export const callRouteIcon = (route: string): RouteIcon => ICONS[route] ?? 'earpiece'
