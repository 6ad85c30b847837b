import { shouldAutoLogin, shouldSkipAutoLogin, tryConsumeAutoLogin } from '@/core/account/autoLoginFlag'
import { isProfileAwaited, loadProfile, type SavedProfile } from '@/core/account/savedAccount'
import { tabAccount } from '@/core/account/tabAccount'
import { appConfig, isLegacyAccount, pickDomain } from '@/core/config'
import { decisionsRestored } from '@/core/decisionCopy'
import { jidDomain, localPart } from '@/core/jid'
import { log } from '@/core/log/logger'
import { applyInstallerPrefs } from '@/core/mobile/installerPrefs'
import type { SavedAccountRecord } from '@/core/platform/bridgeTypes'
import { useSettings } from '@/core/settings/settingsStore'
import { openTabChannel } from '@/core/tabChannel'
import { accountJidOf } from '@/xmpp/session/loginFailure'
import { connectWhenReady, type LoginForm, showLoginError } from '@/shell/login/submitLogin'

export interface LoginState extends LoginForm {
  /** The account or domain belongs to the retired server: offers the way to the new one. */
  cutover: boolean
  profilePath: string
  profileLoaded: boolean
  autoLogin: 'none' | 'running' | 'over'
}

export const emptyLogin = (): LoginState => {
  const domain = pickDomain(useSettings.getState().xmppDomain, appConfig.domain)
  return {
    login: '',
    password: '',
    domain,
    cutover: isLegacyAccount('', domain),
    profilePath: '',
    profileLoaded: !isProfileAwaited(), // a new visitor sees the form at once
    autoLogin: 'none',
  }
}

/** Changes the login screen's state; does nothing once the screen is closed. */
type Update = (change: Partial<LoginState>) => void

function applySettings({ settings }: SavedProfile, update: Update): void {
  if (!settings || !Object.keys(settings).length) return
  useSettings.getState().applyFromDisk(settings)
  if (typeof settings.xmppDomain !== 'string') return
  const domain = pickDomain(settings.xmppDomain, appConfig.domain)
  update({ domain, ...(isLegacyAccount('', domain) && { cutover: true }) })
}

async function signInAgain(user: string, password: string, domain: string, update: Update): Promise<void> {
  tryConsumeAutoLogin()
  update({ autoLogin: 'running' })
  log.info('ui', 'autoLogin starting')
  try {
    await connectWhenReady({ user, password, domain, verified: true })
  } catch (error) {
    showLoginError(error)
  }
  update({ autoLogin: 'over' })
}

async function restoreAccount(account: SavedAccountRecord, settings: SavedProfile['settings'], update: Update) {
  const { user, password = '', autoLogin } = account
  const domain = pickDomain(
    account.domain,
    jidDomain(user),
    settings?.xmppDomain,
    useSettings.getState().xmppDomain,
    appConfig.domain,
  )
  const here = tabAccount()
  if (here && here !== accountJidOf(user, domain)) {
    update({ login: localPart(here), domain: jidDomain(here) })
    log.info('ui', 'autoLogin skipped (somebody else came to this browser)')
    return
  }
  update({ login: user, domain, ...(password && { password }) })
  log.info('ui', 'login form restored from profile', { user, domain, autoLogin, hasPassword: Boolean(password) })
  if (isLegacyAccount(user, domain)) {
    update({ cutover: true })
    log.info('ui', 'autoLogin skipped (retired space)')
    return
  }
  const skip = shouldSkipAutoLogin()
  if (shouldAutoLogin({ password, skip, alreadyTried: false, enabled: autoLogin }))
    await signInAgain(user, password, domain, update)
  else if (skip) log.info('ui', 'autoLogin skipped (user logged out)')
  else if (!password) log.warn('ui', 'autoLogin skipped (no password in profile)')
}

/** Fills the login form with what this device remembers, and signs in when it may. Once for each login screen. */
export async function restoreProfile(update: Update, isOpen: () => boolean): Promise<void> {
  openTabChannel() // first: with a full storage only this tells what others decide, and what is saved here would undo it
  try {
    // What was decided in the last moment before a crash counts from the first stanza on.
    await decisionsRestored()
    const profile = await loadProfile()
    if (!isOpen()) return
    if (profile.path) update({ profilePath: profile.path })
    applySettings(profile, update)
    await applyInstallerPrefs() // after the restored settings: what was chosen in the installer is newer
    if (profile.account && isOpen()) await restoreAccount(profile.account, profile.settings, update)
  } catch (error) {
    log.warn('ui', 'profile load on login failed', error)
  }
  update({ profileLoaded: true })
}
