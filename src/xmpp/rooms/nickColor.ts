import { useSettings } from '@/core/settings/settingsStore'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

const NS_NICK_COLOR = 'urn:tremzor:nick-color'

/** What one may choose for his nick, with names for who can't see the colours. */
export const nickColorNames: Readonly<Record<string, string>> = {
  '#f4d99c': 'Песочный',
  '#d6ad60': 'Золотой',
  '#a9d3ff': 'Голубой',
  '#72baff': 'Синий',
  '#3fce75': 'Зелёный',
  '#ff9d94': 'Коралловый',
  '#d3a6ff': 'Сиреневый',
  '#7fe3d8': 'Бирюзовый',
  '#ffb87f': 'Оранжевый',
  '#f0eee7': 'Белый',
}
export const nickColorPalette: readonly string[] = Object.keys(nickColorNames)

function normalizeNickColor(text: string | null | undefined): string | null {
  const digits = /^#?([0-9a-f]{6})$/i.exec((text ?? '').trim())?.[1]
  return digits ? `#${digits.toLowerCase()}` : null
}

/** The colour of a nick that nobody chose one for. */
export function nickHue(nick: string): string {
  const lower = nick.toLowerCase()
  let hash = 0
  for (let i = 0; i < lower.length; i++) hash = (Math.imul(hash, 31) + lower.charCodeAt(i)) >>> 0
  return `hsl(${hash % 360} 62% 70%)`
}

/** For the own presences in rooms; none while no colour is chosen. */
export function nickColorElement(): Element | null {
  const value = normalizeNickColor(useSettings.getState().nickColor)
  return value ? xml('color', { xmlns: NS_NICK_COLOR, value }) : null
}

export const readNickColor = (presence: Element): string | null =>
  normalizeNickColor(presence.getChild('color', NS_NICK_COLOR)?.attrs.value)
