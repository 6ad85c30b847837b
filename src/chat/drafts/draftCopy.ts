import { decryptSecret, encryptSecret, type SealedBytes } from '@/core/account/secretSeal'
import { decisionCopy } from '@/core/decisionCopy'

/** By account. Nothing in it: there are no drafts. */
type SealedDrafts = Record<string, { sealed?: SealedBytes }>

/**
 * The second copy of everybody's drafts: a crash mustn't take what was being typed, nor bring back what was sent. It
 * lies encrypted. `putBack` gets what an account saved last, and answers whether local storage has it.
 */
export function draftCopy(putBack: (account: string, text: string) => boolean) {
  /** What this page saved last, which is newer than any copy. */
  const saved = new Map<string, string>()
  /** Of that, what the copy doesn't have yet. */
  const unwritten: SealedDrafts = {}
  const copy = decisionCopy<SealedDrafts>(
    'tremzor.chatDrafts',
    (copied) => {
      if (Object.keys(unwritten).length === 0) return undefined
      const { sealed: _ofEarlierVersions, ...others } = copied ?? {}
      return { ...others, ...unwritten }
    },
    async (copied) => {
      let isInStorage = true
      for (const [account, { sealed }] of Object.entries(copied)) {
        const text = sealed ? await decryptSecret(sealed) : ''
        // Encrypted with a key that is gone: what is here counts.
        if (text !== undefined && !saved.has(account)) isInStorage = putBack(account, text) && isInStorage
      }
      return isInStorage
    },
  )
  return {
    isChangedHere: (account: string): boolean => saved.has(account),
    /** An empty text stands for no drafts, and is kept at once. */
    async save(account: string, text: string, isInStorage: boolean): Promise<void> {
      saved.set(account, text)
      try {
        const kept = text ? { sealed: await encryptSecret(text) } : {}
        if (saved.get(account) !== text) return
        unwritten[account] = kept
        copy.save(isInStorage)
        // From then on she may type in another tab, while somebody else does here.
        if ((await copy.kept()) && unwritten[account] === kept) delete unwritten[account]
      } catch {
        // Where no key can be kept, nothing that was typed may lie in the database.
      }
    },
  }
}
