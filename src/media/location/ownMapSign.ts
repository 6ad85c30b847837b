import { localPart } from '@/core/jid'
import { keepItem } from '@/core/keptStorage'
import { useSession } from '@/core/session/sessionStore'
import { readItem } from '@/core/storedItem'

/* How the user appears on everybody's map. Kept on this device, for all accounts. */

const ICON_KEY = 'tc_geo_icon'
const NICK_KEY = 'tc_geo_nick'

const read = (key: string) => readItem(key) ?? ''

function write(key: string, value: string): void {
  try {
    keepItem(key, value)
  } catch {
    // It lasts until the page closes.
  }
}

/** Empty before the user chose one. */
export const storedGeoIcon = (): string => read(ICON_KEY)
export const storeGeoIcon = (id: string): void => write(ICON_KEY, id)
export const storedGeoNick = (): string => read(NICK_KEY)
export const storeGeoNick = (nick: string): void => write(NICK_KEY, nick)

export function ownMapName(): string {
  const { jid } = useSession.getState()
  return jid ? localPart(jid) : 'я'
}
