const KEY = 'tremzorchat-skip-autologin'

/** Automatic sign-in happens at most once per page load. */
let tried = false

function writeKey(skip: boolean): void {
  try {
    if (skip) sessionStorage.setItem(KEY, '1')
    else sessionStorage.removeItem(KEY)
  } catch {
    // without storage only this page load remembers
  }
}

/** True switches automatic sign-in off until the tab or the program is opened anew. */
export function setSkipAutoLogin(skip: boolean): void {
  writeKey(skip)
  if (skip) tried = true
}

export function shouldSkipAutoLogin(): boolean {
  try {
    return sessionStorage.getItem(KEY) === '1'
  } catch {
    return false
  }
}

/** The user signs in by hand: no automatic sign-in follows on this page. */
export function clearSkipAutoLogin(): void {
  writeKey(false)
  tried = true
}

/** True for the one automatic sign-in that may start. */
export function tryConsumeAutoLogin(): boolean {
  if (tried || shouldSkipAutoLogin()) return false
  tried = true
  return true
}

export const shouldAutoLogin = (login: {
  password?: string
  skip: boolean
  alreadyTried: boolean
  enabled?: boolean
}): boolean => Boolean(login.password) && !login.skip && !login.alreadyTried && login.enabled !== false
