import { isSealed, openSecret, sealSecret } from '@/core/account/secretSeal'

interface TokenEvents {
  /** A stored token was decrypted. */
  opened(token: string): void
  /** Records written from now on hold the token. */
  sealed(): void
}

/**
 * Keeps the encrypted form of the bot token, which records hold in its place. Encrypting and decrypting take a moment
 * while records are written at once: until then they carry the former encrypted form on, or a crash would lose it.
 */
export function botTokenSeal(stored: unknown, events: TokenEvents) {
  let form = isSealed(stored) ? stored : ''
  let changes = 0
  let work = Promise.resolve()

  /** Takes the user's new token. */
  function seal(token: string): void {
    const change = ++changes
    if (!token) form = ''
    else
      work = work.then(async () => {
        const sealed = await sealSecret(token)
        if (change !== changes) return
        form = sealed ?? ''
        if (sealed) events.sealed()
      })
  }

  /**
   * Takes an encrypted token from a record. One that can't be decrypted, or that the user has just replaced, is left.
   */
  function open(sealed: string): Promise<void> {
    const change = changes
    return (work = work.then(async () => {
      const token = await openSecret(sealed)
      if (token === undefined || change !== changes) return
      form = sealed
      events.opened(token)
    }))
  }

  if (form) void open(form)
  else if (typeof stored === 'string') seal(stored) // written before tokens were encrypted
  return { seal, open, form: () => form, settled: () => work }
}
