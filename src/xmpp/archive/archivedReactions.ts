import type { Element } from '@xmpp/client-core'
import { log } from '@/core/log/logger'
import { type Reaction, reactionIn } from '@/xmpp/actions/takeReactions'
import type { ArchiveItem } from '@/xmpp/archive/archiveQuery'
import { control } from '@/xmpp/ports'
import { isReaction } from '@/xmpp/receiving/messageElement'

interface OpenedReactions {
  reactions: readonly Reaction[]
  /** Those from devices that the user has to decide about. */
  awaited: readonly Element[]
}

const waitsForDecision = (error: unknown) => error instanceof Error && (error as { why?: unknown }).why === 'decision'

/** What a page of an archive says of texts, in any order. To be asked after `openTogether`. */
export async function openReactions(items: readonly ArchiveItem[], account: string): Promise<OpenedReactions> {
  const awaited: Element[] = []
  const open = async ({ msg, ts = 0 }: ArchiveItem): Promise<Reaction[]> => {
    try {
      const opened = await control.open(msg, ts)
      const reaction = opened && reactionIn(opened, account)
      return reaction ? [reaction] : []
    } catch (error) {
      log.info('mam', 'an archived reaction stays closed', { id: msg.attrs.id, error })
      if (waitsForDecision(error)) awaited.push(msg)
      return []
    }
  }
  const opened = await Promise.all(items.filter(({ msg }) => isReaction(msg)).map(open))
  return { reactions: opened.flat(), awaited }
}
