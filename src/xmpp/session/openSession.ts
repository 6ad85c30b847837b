import { setSkipAutoLogin } from '@/core/account/autoLoginFlag'
import {
  appConfig,
  chosenWebsocketUrl,
  isLegacyAccount,
  isLegacyHost,
  pickDomain,
  websocketUrlFor,
} from '@/core/config'
import { bareJid, localPart } from '@/core/jid'
import { log } from '@/core/log/logger'
import { clearToasts } from '@/core/notify/toast'
import { setArchiveCatchUpActive } from '@/core/session/archiveCatchUpActive'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { type PendingCheck, withTimeout } from '@/core/withTimeout'
import { createXmppClient } from '@/xmpp/client/createXmppClient'
import { forgetXmppResource, xmppResourceName } from '@/xmpp/client/resourceName'
import {
  clearReconnectTimer,
  getLastLogin,
  getLocalJid,
  isIntentionalStop,
  type LastLogin,
  secureTransportClients,
  setDomain,
  setIntentionalStop,
  setLastLogin,
  setLocalJid,
  setXmpp,
} from '@/xmpp/client/sessionRuntime'
import {
  flushLocalHistoryNow,
  listStoredChats,
  listStoredGroups,
  onLocalHistoryReady,
} from '@/xmpp/history/localHistory'
import { encryption, spaceHead } from '@/xmpp/ports'
import { resetMucSendReady } from '@/xmpp/rooms/roomState'
import { createLiveStanzaBuffer } from '@/xmpp/archive/startupBuffer'
import { listKeptNames } from '@/xmpp/roster/keptNames'
import {
  getStoreAccount,
  leaveAllCalls,
  noteStoreAccount,
  resetAccountState,
  resetSessionStore,
} from '@/xmpp/session/accountReset'
import { type EndpointAttempt, endpointSelector, MANAGED_ENDPOINTS_ENABLED } from '@/xmpp/session/endpointSelector'
import { probeXmppAfterResume, stopXmppPing } from '@/xmpp/session/keepalive'
import {
  isCurrentSession,
  isGenerationCurrent,
  isLatestGeneration,
  isStaleEvent,
  type LiveSession,
  nextSessionGeneration,
  noteTransportFailure,
} from '@/xmpp/session/liveSession'
import {
  accountJidOf,
  failureText,
  forgetRefusedLogin,
  isAuthFailure,
  isStreamLevelError,
  WRONG_LOGIN,
} from '@/xmpp/session/loginFailure'
import { onSessionOnline } from '@/xmpp/session/onlineSequence'
import { answerIqs } from '@/xmpp/session/sessionIqHandlers'
import { handleChatMessageSafely, routeStanza } from '@/xmpp/session/stanzaRouter'
import { stopXmppClient } from '@/xmpp/session/stopClient'

const XMPP_CONNECT_TIMEOUT_MS = 30_000
const XMPP_ROUTE_OPEN_TIMEOUT_MS = 8000
/** A line that is there answers sooner. In a tunnel nothing is refused, and the first try takes long to fail. */
const ANSWER_MS = 1000
const LEGACY_SERVER = 'Старый сервер закрывается. Войдите в Dezirid с новыми данными.'

export interface Login {
  user: string
  password: string
  domain?: string
  /** Only a reconnect has one; a sign-in asks the settings. */
  url?: string
  /** False while the password is only what someone typed: no account shows until the server accepts it. */
  verified?: boolean
}

/** How the next session is started after this one ended. */
interface Reconnect {
  schedule(): void
  kick(reason: string): void
}

/**
 * Opens a session in place of the current one. True once it is online, false when another one or a logout took over;
 * rejects with an error for the user.
 */
export async function openXmppSession(login: Login, reconnect: Reconnect): Promise<boolean> {
  const domain = pickDomain(login.domain, appConfig.domain)
  const url = login.url ?? websocketUrlFor(domain, chosenWebsocketUrl(useSettings.getState()))
  const account = accountJidOf(login.user, domain)
  refuseLegacyServer(login.user, domain, url)

  const attempt = endpointSelector.begin(account, domain, url, MANAGED_ENDPOINTS_ENABLED)
  const generation = nextSessionGeneration()
  const current: LastLogin = { user: login.user, password: login.password, domain, url, verified: login.verified }
  setIntentionalStop(false)
  clearReconnectTimer()
  setLastLogin(current)

  if (!(await leavePreviousAccount(account, generation))) return false
  spaceHead.bindAccount(account)
  log.info('xmpp', 'connectXmpp start', {
    username: localPart(account),
    domain,
    service: attempt.service,
    passwordLen: login.password.length,
  })

  stopXmppPing()
  await stopXmppClient()
  if (!isGenerationCurrent(generation)) {
    log.info('xmpp', 'connect cancelled while the previous socket was closing')
    return false
  }

  resetMucSendReady()
  setArchiveCatchUpActive(false)
  if (login.verified === false) {
    useSession.getState().setConnecting()
  } else {
    noteStoreAccount(account)
    useSession.getState().setConnecting(account)
  }
  setDomain(domain)

  const session = createSession(current, account, attempt, generation)
  listen(session, reconnect)
  return start(session, current, reconnect)
}

function refuseLegacyServer(user: string, domain: string, url: string): void {
  const legacyUrl = URL.canParse(url) && isLegacyHost(new URL(url).hostname)
  if (!legacyUrl && !isLegacyAccount(user, domain)) return
  const last = getLastLogin()
  if (last && accountJidOf(last.user, last.domain) === accountJidOf(user, domain)) setIntentionalStop(true)
  throw new Error(LEGACY_SERVER)
}

/** False when the session became stale meanwhile. */
async function leavePreviousAccount(account: string, generation: number): Promise<boolean> {
  const previous = bareJid(getLocalJid() ?? useSession.getState().jid ?? getStoreAccount())
  if (!previous || previous === account) return true
  await leaveAllCalls()
  encryption.pauseAutomaticRepair({ forget: true })
  resetAccountState()
  await flushLocalHistoryNow()
  if (!isGenerationCurrent(generation)) return false
  resetSessionStore()
  return true
}

function createSession(login: LastLogin, account: string, attempt: EndpointAttempt, generation: number): LiveSession {
  const resource = xmppResourceName()
  const client = createXmppClient({
    service: attempt.service,
    domain: login.domain,
    username: localPart(account),
    password: login.password,
    resource,
  })
  if (/^(wss|https):\/\//i.test(attempt.service)) secureTransportClients.add(client)
  setXmpp(client)
  const session: LiveSession = {
    generation,
    client,
    attempt,
    startupBuffer: createLiveStanzaBuffer(client, () => isCurrentSession(session), handleChatMessageSafely),
    streamOpened: false,
    refused: false,
    online: false,
    encryptionReady: false,
  }
  log.debug('xmpp', 'client created', { resource, gen: generation })
  return session
}

function listen(session: LiveSession, reconnect: Reconnect): void {
  const { client } = session
  const drop = (event: string) => handleSocketDrop(session, event, reconnect)

  client.on('open', () => {
    if (!isStaleEvent(session, 'transport-stream-open')) session.streamOpened = true
  })
  client.on('error', (error) => {
    if (isStaleEvent(session, 'error')) return
    session.refused ||= isAuthFailure(error) || isStreamLevelError(error)
    log.error('xmpp', 'client error event', error)
    if (error.condition === 'conflict') forgetXmppResource()
    // During the start, the caller shows the error itself.
    if (session.online) useSession.getState().noteStreamError(failureText(error))
  })
  client.on('disconnect', () => {
    if (session.online) drop('disconnect')
  })
  client.on('offline', () => handleOffline(session, reconnect))
  client.on('stanza', (stanza) => routeStanza(session, stanza))
  client.on('online', (jid) => void onSessionOnline(session, jid.toString(), () => drop('ping-timeout')))
  answerIqs(session)
  reconnectWithNetwork(reconnect)
}

declare global {
  interface Window {
    __tcOnlineKick?: () => void
  }
}

function reconnectWithNetwork(reconnect: Reconnect): void {
  if (window.__tcOnlineKick) window.removeEventListener('online', window.__tcOnlineKick)
  window.__tcOnlineKick = () => {
    probeXmppAfterResume() // a connection can die with its network and still look open
    reconnect.kick('navigator online')
  }
  window.addEventListener('online', window.__tcOnlineKick)
}

/** What is stored on this device can be read offline. */
function listKeptChats(): void {
  for (const list of [listKeptNames, listStoredChats, listStoredGroups]) onLocalHistoryReady(list)
}

async function start(session: LiveSession, login: LastLogin, reconnect: Reconnect): Promise<boolean> {
  const streamMissing: PendingCheck = {
    ms: XMPP_ROUTE_OPEN_TIMEOUT_MS,
    code: 'XMPP_ROUTE_OPEN_TIMEOUT',
    pending: () => !session.streamOpened && !session.refused && isCurrentSession(session),
  }
  log.info('xmpp', 'xmpp.start() …')
  const silence = setTimeout(() => isCurrentSession(session) && listKeptChats(), ANSWER_MS)
  try {
    await withTimeout(
      session.client.start(),
      XMPP_CONNECT_TIMEOUT_MS,
      'XMPP_CONNECT_TIMEOUT',
      session.attempt.managed ? streamMissing : undefined,
    )
  } catch (error) {
    void session.startupBuffer.finish(false) // whoever waits for this connection waits for nothing
    if (!isStaleEvent(session, 'start')) return failStart(session, login, reconnect, error)
    log.warn('xmpp', 'start failed on a stale or stopped session', error)
    return false
  } finally {
    clearTimeout(silence)
  }
  log.info('xmpp', 'xmpp.start() resolved')
  return isCurrentSession(session)
}

async function failStart(
  session: LiveSession,
  login: LastLogin,
  reconnect: Reconnect,
  error: unknown,
): Promise<boolean> {
  log.error('xmpp', 'xmpp.start() failed', error)
  session.refused ||= isAuthFailure(error) || isStreamLevelError(error)
  noteTransportFailure(session, 'pre-stream-transport')
  await stopXmppClient()
  if (isAuthFailure(error)) await flushLocalHistoryNow() // nothing can be saved any more without an account
  if (!isGenerationCurrent(session.generation)) return false

  if (isAuthFailure(error)) {
    endRefusedSession(session, login)
    throw new Error(WRONG_LOGIN)
  }
  const text = failureText(error)
  useSession.getState().setError(text)
  useSession.getState().setReconnecting()
  listKeptChats()
  reconnect.schedule()
  throw new Error(text, { cause: error })
}

function endRefusedSession({ generation }: LiveSession, login: LastLogin): void {
  log.warn('xmpp', 'сервер не принял логин или пароль')
  setIntentionalStop(true)
  stopXmppPing()
  setLocalJid(null)
  // The login screen opens as soon as the account is gone, and would sign in with the same password again.
  if (login.verified !== false) setSkipAutoLogin(true)
  useSession.getState().setOffline()
  clearToasts() // they were about the account, and on a phone they would cover the reason
  useSession.getState().setError(WRONG_LOGIN)
  const stillRefused = () => isLatestGeneration(generation) && !isGenerationCurrent(generation)
  forgetRefusedLogin(login, stillRefused).catch((failure: unknown) =>
    log.warn('xmpp', 'refused account was not forgotten', failure),
  )
}

/** The connection was lost without an error from the server. */
function handleSocketDrop(session: LiveSession, event: string, reconnect: Reconnect): void {
  if (isStaleEvent(session, event)) return
  noteTransportFailure(session, event === 'ping-timeout' ? 'ping-timeout' : 'pre-stream-transport')
  resetMucSendReady()
  log.warn('xmpp', 'socket dropped – reconnecting through our own path')
  stopXmppPing()
  useSession.getState().setReconnecting()
  void stopXmppClient()
  reconnect.schedule()
}

function handleOffline(session: LiveSession, reconnect: Reconnect): void {
  if (isStaleEvent(session, 'offline')) return
  encryption.pauseAutomaticRepair()
  const { jid, conn } = useSession.getState()
  log.error('xmpp', 'OFFLINE_EVENT', {
    intentional: isIntentionalStop(),
    hadJid: getLocalJid() !== null,
    sessionJid: jid,
    conn,
    stack: new Error('offline').stack,
  })
  noteTransportFailure(session, 'pre-stream-transport')
  useSession.getState().setReconnecting()
  stopXmppPing()
  log.warn('xmpp', 'scheduling reconnect after offline')
  reconnect.schedule()
}
