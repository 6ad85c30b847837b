import { decryptSecret, encryptSecret, type SealedBytes } from '@/core/account/secretSeal'
import { decisionCopy } from '@/core/decisionCopy'

/** Nothing in it: there are no drafts. */
interface SealedDrafts {
  sealed?: SealedBytes
}

/**
 * The second copy of the drafts: a crash mustn't take what was being typed, nor bring back what was sent. It lies
 * encrypted. `putBack` gets what was saved last, and answers whether local storage has it.
 */
export function draftCopy(putBack: (text: string) => boolean) {
  let newest: SealedDrafts | undefined
  let turn = 0
  const copy = decisionCopy<SealedDrafts>(
    'tremzor.chatDrafts',
    () => newest,
    async ({ sealed }) => {
      const text = sealed ? await decryptSecret(sealed) : ''
      return text === undefined || putBack(text) // encrypted with a key that is gone: what is here counts
    },
  )
  return {
    /** An empty text stands for no drafts, and is kept at once. */
    async save(text: string, isInStorage: boolean): Promise<void> {
      const thisTurn = ++turn
      try {
        const kept = text ? { sealed: await encryptSecret(text) } : {}
        if (thisTurn !== turn) return
        newest = kept
        copy.save(isInStorage)
      } catch {
        // Where no key can be kept, nothing that was typed may lie in the database.
      }
    },
  }
}
