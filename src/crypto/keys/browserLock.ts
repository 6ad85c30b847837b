const lockName = (account: string) => `tremzorchat-omemo:${account}`

/** Whether no window uses the account's keys just now. */
export async function areKeysFree(account: string): Promise<boolean> {
  const { held = [] } = (await globalThis.navigator?.locks?.query()) ?? {}
  return held.every(({ name }) => name !== lockName(account))
}

/** Makes this window the only one that uses an account's keys. For pages whose keys lie in the browser's own stores. */
export class OmemoBrowserLock {
  private account: string | null = null
  private generation = 0
  private letGo = (): void => {}
  /** Settles when the latest lock is free again for others. */
  private ended: Promise<void> = Promise.resolve()

  currentAccount(): string | null {
    return this.account
  }

  async acquire(account: string, locks: LockManager | undefined): Promise<void> {
    if (this.account === account) return
    await this.release()
    if (!locks) throw new Error('OMEMO_BROWSER_LOCK_UNAVAILABLE')
    const { generation } = this
    await new Promise<void>((resolve, reject) => {
      const held = (lock: Lock | null): Promise<void> | undefined => {
        if (this.generation !== generation) reject(new Error('OMEMO_BROWSER_LOCK_CANCELLED'))
        else if (!lock) reject(new Error('OMEMO_BROWSER_ACCOUNT_IN_USE'))
        else {
          this.account = account
          resolve()
          return new Promise((letGo) => (this.letGo = letGo))
        }
        return undefined
      }
      this.ended = locks
        .request(lockName(account), { mode: 'exclusive', ifAvailable: true }, held)
        .catch(() => reject(new Error('OMEMO_BROWSER_LOCK_UNAVAILABLE')))
    })
  }

  /** Settles when another window can take the account. */
  release(): Promise<void> {
    this.generation += 1
    this.account = null
    this.letGo()
    return this.ended
  }
}
