import { localPart } from '@/core/jid'
import { keepItem } from '@/core/keptStorage'
import { useSession } from '@/core/session/sessionStore'
import { readItem } from '@/core/storedItem'

/* How the user appears on everybody's map. Kept on this device, for all accounts. */

const ICON_KEY = 'tc_geo_icon'
const NICK_KEY = 'tc_geo_nick'

const read = (key: string) => readItem(key) ?? ''

/** Empty before the user chose one. */
export const storedGeoIcon = (): string => read(ICON_KEY)
export const storeGeoIcon = (id: string): void => void keepItem(ICON_KEY, id)
export const storedGeoNick = (): string => read(NICK_KEY)
export const storeGeoNick = (nick: string): void => void keepItem(NICK_KEY, nick)

export function ownMapName(): string {
  const { jid } = useSession.getState()
  return jid ? localPart(jid) : 'я'
}
