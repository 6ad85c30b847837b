const KEY = 'tremzor.tabAccount'

/**
 * The account that is signed in in this tab, also after it loaded anew: the saved one is whoever came last to the
 * browser. Null notes that nobody is.
 */
export function noteTabAccount(account: string | null): void {
  try {
    if (account) sessionStorage.setItem(KEY, account)
    else sessionStorage.removeItem(KEY)
  } catch {
    // without storage the saved account counts
  }
}

export function tabAccount(): string | null {
  try {
    return sessionStorage.getItem(KEY)
  } catch {
    return null
  }
}
