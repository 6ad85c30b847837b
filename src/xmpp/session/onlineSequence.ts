import { noteTabAccount } from '@/core/account/tabAccount'
import { setFields } from '@/core/setFields'
import { wait } from '@/core/wait'
import { catchUpArchive, catchUpArchiveIfStale } from '@/xmpp/archive/archiveCatchUp'
import { ensureChatHistoryLoaded } from '@/xmpp/archive/chatHistoryPages'
import { keepArchiving } from '@/xmpp/archive/keepArchiving'
import { readLastMessages } from '@/xmpp/archive/lastMessages'
import { tellMissed } from '@/xmpp/archive/missedTexts'
import { readArchivesAgain, readAwaited } from '@/xmpp/archive/readAgain'
import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'
import { refreshReferenceClock } from '@/core/window/referenceClock'
import {
  isConflictError,
  isElsewhereError,
  KEYS_CONFLICT,
  KEYS_ELSEWHERE,
  KEYS_FAILED,
  KEYS_UNSUPPORTED,
  keysPlace,
  keysTaken,
} from '@/xmpp/client/keysElsewhere'
import { xml } from '@/xmpp/client/createXmppClient'
import {
  clearReconnectTimer,
  getLastLogin,
  resetReconnectAttempts,
  setLastLogin,
  setLocalJid,
} from '@/xmpp/client/sessionRuntime'
import { listStoredChats, onLocalHistoryReady, waitForLocalHistory } from '@/xmpp/history/localHistory'
import { applyPendingMdsWhenHistoryReady, readMdsAtLogin } from '@/xmpp/markers/displayedSync'
import { tellWhatWasRead } from '@/xmpp/markers/tellHowFarRead'
import { activeTextOutbox } from '@/xmpp/outbox/textOutbox'
import { encryption, flushFileOutbox, recordSessionBind, signalMode, waitingFiles } from '@/xmpp/ports'
import { loadBookmarksAndJoin } from '@/xmpp/rooms/bookmarks'
import { createRosterLoader } from '@/xmpp/roster/rosterLoader'
import { noteStoreAccount } from '@/xmpp/session/accountReset'
import { askServerTime } from '@/xmpp/session/askServerTime'
import { presenceWithCaps } from '@/xmpp/session/discoIdentity'
import { startXmppPing } from '@/xmpp/session/keepalive'
import { startLinkDevice } from '@/xmpp/session/linkDevice'
import { isCurrentSession, isStaleEvent, type LiveSession } from '@/xmpp/session/liveSession'
import { accountJidOf } from '@/xmpp/session/loginFailure'

const HISTORY_WAIT_MS = 5000
const KEYS_FIRST_PAUSE_MS = 2000
const KEYS_LONGEST_PAUSE_MS = 60_000
const LET_GO_MS = 1000
/** A page that is only loaded anew has its keys again within that time. */
const FREE_LOOK_MS = 15_000

/**
 * Sets up a session that came online, once per client. After every wait it checks that the session is still current;
 * steps that serve a single feature may fail alone.
 */
export async function onSessionOnline(session: LiveSession, fullJid: string, onPingLost: () => void): Promise<void> {
  try {
    if (!isStaleEvent(session, 'online')) await bringIntoService(session, fullJid, onPingLost)
  } catch (error) {
    log.error('xmpp', 'online sequence failed', error)
    if (!isStaleEvent(session, 'online-startup-error'))
      useSession.getState().noteStreamError('Не удалось завершить подготовку соединения. Повторите проверку связи.')
  } finally {
    // Nobody may wait for the buffer for ever, however this ended. Without effect once the buffer is finished.
    await session.startupBuffer.finish(false)
  }
}

async function bringIntoService(session: LiveSession, fullJid: string, onPingLost: () => void): Promise<void> {
  goOnline(session, fullJid)
  void refreshReferenceClock()
  void askServerTime(session.client)
  const ensureRoster = createRosterLoader(() => isCurrentSession(session))
  session.ensureRoster = ensureRoster
  const rosterLoaded = ensureRoster()
  startLinkDevice(session, fullJid, rosterLoaded)

  startXmppPing(onPingLost, () => void recover(session, fullJid))
  void step(session, 'file-outbox', 'xmpp', 'file outbox flush failed', flushFileOutbox)
  void step(session, 'archiving-error', 'mam', 'not known whether the server archives', keepArchiving)

  const presence = await presenceWithCaps()
  if (isStaleEvent(session, 'caps-ready')) return
  await session.client.send(presence)
  if (isStaleEvent(session, 'presence-sent')) return
  log.debug('xmpp', 'presence sent')

  await step(session, 'carbons-error', 'xmpp', 'carbons enable failed', () => enableCarbons(session))
  if (isStaleEvent(session, 'signal-preview-outbox')) return
  await step(session, 'signal-outbox-error', 'msg', 'Signal outbox paused', () => signalMode.flushOutboxes(fullJid))

  const keys = await loadKeys(session, bareJid(fullJid))
  session.encryptionReady = keys === 'loaded'
  await handleBufferedMessages(session, session.encryptionReady)
  if (isStaleEvent(session, 'omemo-startup-drained')) return
  if (keys !== 'loaded' && keys !== 'impossible') void loadKeysLater(session, fullJid, rosterLoaded, keys)

  await rosterLoaded
  if (isStaleEvent(session, 'roster-ready')) return
  onLocalHistoryReady(listStoredChats)
  await catchUp(session)
  // On a slow connection the first load may time out. A server that refuses isn't asked each second for ever.
  for (let pause = 0; isCurrentSession(session) && !(await ensureRoster()); pause = Math.min(2 * pause + 1000, 60_000))
    await wait(pause)
}

function goOnline(session: LiveSession, fullJid: string): void {
  session.streamOpened = true
  session.online = true
  log.info('xmpp', 'online', { jid: fullJid })
  const { enabled, id } = session.client.streamManagement
  recordSessionBind({ enabled, id })
  setLocalJid(fullJid)
  noteStoreAccount(fullJid)
  const login = getLastLogin()
  if (login) {
    setLastLogin({ ...login, verified: true })
    noteTabAccount(accountJidOf(login.user, login.domain))
  }
  resetReconnectAttempts()
  clearReconnectTimer()
  useSession.getState().setOnline(fullJid)
}

/** Runs a step. A failure is logged, unless the session ended meanwhile. */
async function step(
  session: LiveSession,
  event: string,
  category: string,
  failure: string,
  run: () => Promise<unknown>,
): Promise<void> {
  try {
    await run()
  } catch (error) {
    if (!isStaleEvent(session, event)) log.warn(category, failure, error)
  }
}

async function enableCarbons(session: LiveSession): Promise<void> {
  const enable = xml('iq', { type: 'set', id: makeId('c') }, xml('enable', { xmlns: NS.CARBONS }))
  await session.client.iqCaller.request(enable)
  if (!isStaleEvent(session, 'carbons-enabled')) log.info('xmpp', 'carbons enabled')
}

function keysFailure(error: unknown): string {
  const text = String(error)
  if (isElsewhereError(error)) return KEYS_ELSEWHERE
  if (text.includes('OMEMO_BROWSER_LOCK_UNAVAILABLE')) return KEYS_UNSUPPORTED
  return isConflictError(error) ? KEYS_CONFLICT : KEYS_FAILED
}

/** Loading the keys may succeed later, also because the user restored them meanwhile. */
const TRIED_AGAIN: readonly unknown[] = [KEYS_FAILED, KEYS_CONFLICT, KEYS_ELSEWHERE]

/** The user wasn't there to say where this device's keys come from. */
const isUnanswered = (error: unknown): boolean =>
  error instanceof Error && error.cause instanceof Error && error.cause.name === 'BackupGateTimeout'

/**
 * "failed": another try may succeed. "unanswered": another try asks the user again. "elsewhere": another window has the
 * keys. "impossible": no other try helps.
 */
type KeysState = 'loaded' | 'impossible' | 'failed' | 'unanswered' | 'elsewhere'

async function loadKeys(session: LiveSession, account: string): Promise<KeysState> {
  try {
    await encryption.init(account)
    if (isStaleEvent(session, 'omemo-ready')) return 'impossible'
    setFields(keysPlace(), { elsewhere: false, inConflict: false })
    const ready = encryption.isReady()
    log.info('omemo', 'init done', { jid: account, prefer: true, ready, deviceId: encryption.getDeviceId() })
    return ready ? 'loaded' : 'impossible'
  } catch (error) {
    if (isStaleEvent(session, 'omemo-error')) return 'impossible'
    log.error('omemo', 'init failed - encrypted sends stay queued', error)
    setFields(keysPlace(), { elsewhere: isElsewhereError(error), inConflict: isConflictError(error) })
    useSession.getState().noteStreamError(keysFailure(error))
    if (isUnanswered(error)) return 'unanswered'
    if (isElsewhereError(error)) return 'elsewhere'
    return TRIED_AGAIN.includes(keysFailure(error)) ? 'failed' : 'impossible'
  }
}

/** Resolves when the user is back. */
const userInput = () =>
  new Promise<unknown>((resolve) => {
    for (const input of ['pointerdown', 'keydown'])
      window.addEventListener(input, resolve, { capture: true, once: true })
  })

/**
 * Resolves when the user opens this window, perhaps after closing the other one, which releases the keys a moment
 * later. In the background, this window would take the keys while the other one is only reloading: there it waits until
 * they were free twice.
 */
async function otherWindowLeft(account: string): Promise<void> {
  await new Promise<void>((resolve) => {
    const come = () => {
      if (!document.hidden) leave()
    }
    let wasFree = false
    const look = setInterval(() => {
      const note = (isFree: boolean) => (isFree && wasFree ? leave() : void (wasFree = isFree))
      void encryption.areKeysFree(account).then(note, () => {})
    }, FREE_LOOK_MS)
    const stopTaken = keysTaken.subscribe(come)
    const leave = () => {
      clearInterval(look)
      stopTaken()
      window.removeEventListener('focus', come)
      document.removeEventListener('visibilitychange', come)
      resolve()
    }
    window.addEventListener('focus', come)
    document.addEventListener('visibilitychange', come)
  })
  if (!encryption.isReady()) await wait(LET_GO_MS)
}

type NextTry = (pause: number, account: string) => Promise<unknown>
const nextTry: Record<Exclude<KeysState, 'loaded' | 'impossible'>, NextTry> = {
  failed: wait,
  unanswered: userInput,
  elsewhere: (_pause, account) => otherWindowLeft(account),
}

/** Loads the keys later, after a busy device or a slow server made it fail: the connection may last for days. */
async function loadKeysLater(
  session: LiveSession,
  fullJid: string,
  rosterLoaded: Promise<unknown>,
  state: KeysState,
): Promise<void> {
  let keys = state
  for (let pause = KEYS_FIRST_PAUSE_MS; keys !== 'loaded'; pause = Math.min(pause * 2, KEYS_LONGEST_PAUSE_MS)) {
    if (keys === 'impossible') return
    await nextTry[keys](pause, bareJid(fullJid))
    if (!isCurrentSession(session)) return
    keys = await loadKeys(session, bareJid(fullJid))
  }
  session.encryptionReady = true
  // Another tab may have had the keys, and left what it couldn't send.
  void activeTextOutbox()?.takeOver()
  void waitingFiles.takeOver()
  if (TRIED_AGAIN.includes(useSession.getState().error)) useSession.getState().setOnline(fullJid)
  await step(session, 'late-mam-error', 'mam', 'catch-up failed', async () => {
    await Promise.all([rosterLoaded, waitForLocalHistory(HISTORY_WAIT_MS)])
    if (isStaleEvent(session, 'late-mam')) return
    await readArchivesAgain()
    const { activeJid } = useSession.getState()
    if (activeJid) await ensureChatHistoryLoaded(activeJid)
    await readLastMessages(() => isCurrentSession(session))
  })
}

/**
 * Handles messages that arrived while the keys were loading. They are merged into the stored history, so that loads
 * first.
 */
async function handleBufferedMessages(session: LiveSession, ready: boolean): Promise<void> {
  if (ready && !isStaleEvent(session, 'history-load')) await waitForLocalHistory(HISTORY_WAIT_MS)
  const { overflowed } = await session.startupBuffer.finish(ready)
  if (overflowed && !isStaleEvent(session, 'omemo-startup-overflow'))
    log.warn('omemo', 'startup encrypted buffer reached its bound; archive catch-up required')
}

/** Reads what happened while this device was offline. */
async function catchUp(session: LiveSession): Promise<void> {
  const stillWanted = (event: string) => () => !isStaleEvent(session, event)
  await step(session, 'mam-error', 'mam', 'catch-up failed', async () => {
    const result = session.encryptionReady ? await catchUpArchive() : undefined
    if (!isStaleEvent(session, 'mam-result')) log.info('mam', 'catch-up done', result)
  })
  await step(session, 'mds-error', 'mam', 'MDS fetch failed', () => {
    applyPendingMdsWhenHistoryReady()
    return readMdsAtLogin(stillWanted('mds-owner'))
  })
  tellMissed()
  tellWhatWasRead()
  await step(session, 'bookmarks-error', 'xmpp', 'muc bookmarks join failed', () =>
    loadBookmarksAndJoin(stillWanted('bookmarks-owner')),
  )
  if (!isStaleEvent(session, 'read-marks')) tellWhatWasRead() // in the groups too
  if (!session.encryptionReady) return
  await readLastMessages(stillWanted('last-messages'))
  await step(session, 'awaited-error', 'mam', 'what waited for a decision not read', readAwaited)
}

/** The connection survived while the device slept: only what happened meanwhile is read. */
async function recover(session: LiveSession, fullJid: string): Promise<void> {
  if (isStaleEvent(session, 'resume-mam')) return
  void step(session, 'signal-outbox-error', 'msg', 'Signal outbox paused', () => signalMode.flushOutboxes(fullJid))
  if (session.encryptionReady)
    await step(session, 'resume-mam-error', 'mam', 'resume catch-up failed', catchUpArchiveIfStale)
}
