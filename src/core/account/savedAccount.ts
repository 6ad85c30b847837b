import { profileBridge } from '@/core/account/profileFolder'
import { openSecret, sealSecret } from '@/core/account/secretSeal'
import { pickDomain } from '@/core/config'
import { decisionCopy } from '@/core/decisionCopy'
import { log } from '@/core/log/logger'
import { readStoredState } from '@/core/observableStore'
import type { PlatformBridge, SavedAccountRecord } from '@/core/platform/bridgeTypes'
import { syncRadarAccount } from '@/core/ports'
import { readItem } from '@/core/storedItem'

const ACCOUNT_KEY = 'tremzorchat-account'

export interface SavedProfile {
  /** The settings copy, for the settings store's `applyFromDisk`; empty when there is none. */
  settings: Record<string, unknown>
  account: SavedAccountRecord | null
  /** Where the profile lives: a file on the desktop, else "localStorage". */
  path?: string
}

/** The account as local storage holds it: with an encrypted password, or a plain one from older versions. */
type StoredAccount = SavedAccountRecord & { sealedPassword?: string }

/** Counts changes of the stored account, so that a slow one can't undo a newer one. */
let changes = 0

function tellRadar({ user, domain }: SavedAccountRecord): void {
  if (user) syncRadarAccount(user.includes('@') ? user : `${user}@${pickDomain(domain)}`)
}

const writeAccount = ({ user, domain, rememberPassword, autoLogin }: SavedAccountRecord, sealedPassword?: string) =>
  localStorage.setItem(ACCOUNT_KEY, JSON.stringify({ user, domain, rememberPassword, autoLogin, sealedPassword }))

/** Whoever signed out, or had his password forgotten, mustn't be signed in again after a crash. */
const copy = decisionCopy<{ text: string | null }>(
  ACCOUNT_KEY,
  () => ({ text: localStorage.getItem(ACCOUNT_KEY) }),
  ({ text }) => {
    if (changes > 0) return true // what was decided on this page is newer
    if (text === null) localStorage.removeItem(ACCOUNT_KEY)
    else localStorage.setItem(ACCOUNT_KEY, text)
    return true
  },
  () => !profileBridge() && isProfileAwaited(), // a new visitor waits for no database
)

async function readAccount(): Promise<SavedAccountRecord | null> {
  await copy.restored()
  const text = localStorage.getItem(ACCOUNT_KEY)
  const stored = JSON.parse(text ?? 'null') as StoredAccount | null
  if (!stored) return null
  const { sealedPassword, password: plainPassword, ...account } = stored
  if (plainPassword !== undefined) {
    const change = changes
    const sealed = await sealSecret(plainPassword)
    // Forgotten or changed meanwhile, here or in another window: it must not come back.
    if (change === changes && localStorage.getItem(ACCOUNT_KEY) === text) writeAccount(account, sealed)
    return { ...account, password: plainPassword }
  }
  const password = sealedPassword && (await openSecret(sealedPassword))
  return password ? { ...account, password } : { ...account, rememberPassword: false }
}

/**
 * Whether the profile takes time: a shell has to bring it, or there is an account whose password has to be decrypted.
 */
export const isProfileAwaited = (): boolean => profileBridge() !== undefined || readItem(ACCOUNT_KEY) !== null

/** The saved account and settings of this device. Never fails; at worst the profile is empty. */
export async function loadProfile(): Promise<SavedProfile> {
  const bridge = profileBridge()
  if (bridge) {
    try {
      const profile = (await bridge.profileLoad()) as SavedProfile
      const { path, account, settings } = profile
      log.info('settings', 'profile loaded from disk', {
        path,
        hasAccount: Boolean(account),
        user: account?.user,
        settingsKeys: Object.keys(settings ?? {}),
      })
      return profile
    } catch (error) {
      log.error('settings', 'profileLoad failed', error)
    }
  }
  try {
    const account = await readAccount()
    if (account) tellRadar(account)
    return { settings: readStoredState('tremzorchat-settings') ?? {}, account, path: 'localStorage' }
  } catch {
    return { settings: {}, account: null }
  }
}

async function saveInProfileFolder(bridge: PlatformBridge, account: SavedAccountRecord | null): Promise<void> {
  if (!account) {
    await bridge.profileClearAccount?.()
    log.info('settings', 'account cleared on disk')
    return
  }
  const { user, domain, password, rememberPassword, autoLogin } = account
  await bridge.profileSaveAccount?.({ user, domain, password, rememberPassword, autoLogin })
  log.info('settings', 'account saved to Documents/TremzorChat', { user, domain, rememberPassword, autoLogin })
}

/** Remembers the account for the next start, or forgets the remembered one. */
export async function saveAccount(account: SavedAccountRecord | null): Promise<void> {
  const bridge = profileBridge()
  if (bridge) return saveInProfileFolder(bridge, account)
  const change = ++changes
  if (!account) {
    localStorage.removeItem(ACCOUNT_KEY)
    copy.save(true)
    return
  }
  tellRadar(account)
  const { password, rememberPassword } = account
  const sealed = rememberPassword && password ? await sealSecret(password) : undefined
  if (change !== changes) return
  writeAccount(account, sealed)
  copy.save(true)
}
