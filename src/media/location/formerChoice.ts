import { bareJid } from '@/core/jid'
import { recordOf } from '@/core/json'
import { FORMER_PLACE } from '@/core/settings/formerPlace'
import { textList } from '@/core/settings/normalize'
import { parseItem } from '@/core/storedItem'
import { readStoredList } from '@/core/storedList'

/*
 * Versions until the end of 2026 kept for the whole device who shows his place and to whom. Each account takes over what
 * was its own.
 */

/** What the account decided about each person, in lines such as "boris@kavinta.test 1798000000000 hidden". */
export const formerDecisionsKey = (account: string): string => `tremzor.geoUnsent.${account}`

/** The last decision about each person counts; of two at the same moment the careful one. */
export function hiddenPeople(lines: readonly string[]): string[] {
  const decisions = lines
    .map((line) => line.split(' '))
    .map(([who = '', at, word]) => ({
      who,
      at: Number(at) || 0,
      isHidden: word === 'hidden',
    }))
  decisions.sort((one, other) => one.at - other.at || Number(one.isHidden) - Number(other.isHidden))
  const last = new Map(decisions.map(({ who, isHidden }) => [who, isHidden]))
  return [...last].flatMap(([who, isHidden]) => (who && isHidden ? [who] : []))
}

export function formerChoice(account: string): Record<string, unknown> {
  const device = recordOf(parseItem(FORMER_PLACE))
  const [sharer, at, hasTicks] = readStoredList('tremzor.geoSharer')
  // The device's exceptions were those of whoever signed in first, and moved to his own decisions later.
  const [owner = account, haveMoved] = readStoredList('tremzor.geoEarlier')
  const ofDevice = owner === account && !haveMoved ? textList(device.geoDeny) : []
  const earliest = ofDevice.map((person) => `${bareJid(person)} 1 hidden`)
  return {
    geoShare: sharer === account && device.geoShare,
    at: sharer === account && at,
    geoSeenBy: sharer === account && hasTicks ? device.geoSeenBy : undefined,
    geoDeny: hiddenPeople([...earliest, ...readStoredList(formerDecisionsKey(account))]),
  }
}
