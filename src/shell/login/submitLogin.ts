import { clearSkipAutoLogin } from '@/core/account/autoLoginFlag'
import { profileBridge } from '@/core/account/profileFolder'
import { saveAccount } from '@/core/account/savedAccount'
import { chosenWebsocketUrl, isLegacyAccount, websocketUrlFor } from '@/core/config'
import { DEFAULT_XMPP_DOMAIN } from '@/core/deployment'
import { userErrorText } from '@/core/errorText'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { PARTLY_LOADED } from '@/core/partMissing'
import { detectPlatform } from '@/core/platform/detect'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { LOADING_PATIENCE_MS } from '@/core/wait'
import { getLocalJid, setIntentionalStop } from '@/xmpp/client/sessionRuntime'
import { link } from '@/xmpp/ports'
import { featuresReady } from '@/shell/boot/featuresReady'
import type { Login } from '@/xmpp/session/openSession'
import { accountJidOf } from '@/xmpp/session/loginFailure'
import { stopXmppClient } from '@/xmpp/session/stopClient'

export interface LoginForm {
  login: string
  password: string
  domain: string
}

/** Lets a desktop computer be paired with the user's other devices. */
async function enrolInLink(account: string): Promise<void> {
  const fullJid = getLocalJid()
  if (detectPlatform() !== 'desktop' || !fullJid || bareJid(fullJid) !== account) return
  try {
    await link.initializeEnrollment(fullJid, true, () => getLocalJid() === fullJid)
  } catch (error) {
    log.warn('xmpp', 'Link device enrollment failed after profile save', error)
  }
}

/** Raised by each sign-in, and when one is given up. */
let tries = 0

/**
 * Signs in as soon as the rest of the program is there. True when the session is online, false when the user gave up
 * meanwhile or another sign-in took over.
 */
export async function connectWhenReady(login: Login): Promise<boolean> {
  const thisTry = ++tries
  useSession.getState().setConnecting()
  const timer = setTimeout(
    () => thisTry === tries && useSession.setState({ error: PARTLY_LOADED }),
    LOADING_PATIENCE_MS,
  )
  const features = await featuresReady()
    .catch((error: unknown) => {
      if (thisTry === tries) throw error
    })
    .finally(() => clearTimeout(timer))
  return features && thisTry === tries ? features.connectXmpp(login) : false
}

let stopWaiting = () => {}

/** The server couldn't be reached and the session tries again by itself: a later success counts too. */
function whenAcceptedLater(remember: () => Promise<void>): void {
  stopWaiting = useSession.subscribe(({ conn }) => {
    if (conn !== 'online') return
    stopWaiting()
    remember().catch(showLoginError)
  })
}

/** The user changes what he typed, or goes elsewhere: the session stops trying with the former login. */
export function abandonLogin(): void {
  stopWaiting()
  tries++
  const { jid, conn } = useSession.getState()
  if (jid || (conn !== 'connecting' && conn !== 'reconnecting')) return
  setIntentionalStop(true)
  void stopXmppClient()
  useSession.setState({ conn: 'idle', error: null })
}

/** A pasted web address would be tried for ever as a server that doesn't answer. */
const isHostName = (domain: string) => URL.canParse(`wss://${domain}`) && !/[\s/?#@]/.test(domain)

async function signIn(user: string, password: string, domain: string): Promise<void> {
  if (isLegacyAccount(user, domain))
    throw new Error('Старый сервер закрывается. Выберите новый вход в Dezirid и введите новые данные.')
  if (!domain) throw new Error('Укажите свой XMPP-домен сервера. Общего публичного сервера нет.')
  if (!isHostName(domain))
    throw new Error(`Домен сервера пишется одним именем, например ${DEFAULT_XMPP_DOMAIN} – без «https://» и пробелов.`)
  clearSkipAutoLogin()
  const settings = useSettings.getState()
  settings.patch({ xmppDomain: domain, xmppWsUrl: websocketUrlFor(domain, chosenWebsocketUrl(settings)) })
  const remember = async () => {
    await saveAccount({ user, domain, password, rememberPassword: true, autoLogin: true }).catch((error: unknown) => {
      log.warn('xmpp', 'account not remembered', error)
      showToast(`Вход не запомнен: ${profileBridge() ? 'на диске' : 'в браузере'} нет места.`)
    })
    await enrolInLink(accountJidOf(user, domain))
  }
  stopWaiting()
  const online = await connectWhenReady({ user, password, domain, verified: false }).catch((error: unknown) => {
    if (useSession.getState().conn === 'reconnecting') whenAcceptedLater(remember)
    throw error
  })
  if (online) await remember() // else another sign-in or a logout took over
}

/** Leaves the session as it is: it may be online, or trying again already. */
export function showLoginError(error: unknown): void {
  const { conn } = useSession.getState()
  useSession.setState({ error: userErrorText(error), conn: conn === 'connecting' ? 'error' : conn })
}

/**
 * Signs in with what the user typed and remembers it once the server has accepted it. The login screen is gone by
 * then, so nothing here may depend on it; failures are shown through the session store.
 */
export async function submitLogin({ login, password, domain }: LoginForm): Promise<void> {
  try {
    await signIn(login.trim(), password, domain.trim())
  } catch (error) {
    showLoginError(error)
  }
}
