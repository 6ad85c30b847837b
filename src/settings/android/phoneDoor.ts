import { accountReset, signOutSteps } from '@/core/account/accountReset'
import { afterStart } from '@/core/afterStart'
import { answerWithin, goodbyeLimit } from '@/core/answerWithin'
import { nativeCallScreen, wakePeerForCall } from '@/calls/ports'
import { log } from '@/core/log/logger'
import { isNativeAndroid } from '@/core/platform/nativeRuntime'
import { useSession } from '@/core/session/sessionStore'
import { androidNotifications, notePushAck, noteXmppAlive, stopAndroidKeepAlive } from '@/xmpp/ports'

/* What reaches a device that sleeps. Nothing of it loads where nothing sleeps. */

const keepAlive = () => import('@/settings/android/keepAlive')
const notifications = () => import('@/settings/android/chatNotifications')
const push = () => import('@/settings/push/gatewayRegistration')

/** On a dead connection nobody answers. */
const SIGN_OUT_LIMIT_MS = 3000

/** The user signs out: his messages mustn't wake this device any more. */
const disablePush = () =>
  answerWithin(
    goodbyeLimit(SIGN_OUT_LIMIT_MS),
    async () => (await import('@/settings/push/serverPush')).disableServerPush(),
    undefined,
  )

const quietly = (work: Promise<unknown>): void =>
  void work.catch((error: unknown) => log.warn('app', 'a device service is missing', error))

/** Acts at each connection, beginning with the present one once the answer is called. */
function atEachConnection(act: () => void): () => void {
  let online = false
  const look = () => {
    if ((useSession.getState().conn === 'online') === online) return
    online = !online
    if (online) act()
  }
  let follows = false
  return () => {
    if (!follows) useSession.subscribe(look)
    follows = true
    look()
  }
}

function wirePhone(): void {
  quietly(notifications().then((module) => module.followPresses()))
  // At once: a phone starts no service for an app that has left the screen, and many are locked right after signing in.
  atEachConnection(() => quietly(keepAlive().then((phone) => phone.ensureAndroidKeepAlive())))()
  noteXmppAlive.connect((online) => quietly(keepAlive().then((phone) => phone.noteXmppAlive(online))))
  stopAndroidKeepAlive.connect(async () => (await keepAlive()).stopAndroidKeepAlive())
  androidNotifications.incoming.connect(async (message) => (await notifications()).notifyIncomingMessage(message))
  androidNotifications.change.connect(async (message) => (await notifications()).changeChatNotification(message))
  androidNotifications.appCovered.connect(async () => (await keepAlive()).appCovered())
  androidNotifications.clearChat.connect(async (peer) => (await notifications()).clearChatNotification(peer))
  nativeCallScreen.show.connect(async (call, stillRings) => {
    const { nativeIncomingCall } = await keepAlive()
    if ((await (await notifications()).isAppInBackground()) && stillRings()) await nativeIncomingCall(call)
  })
  nativeCallScreen.hide.connect(async () => (await notifications()).clearCallNotification())
  nativeCallScreen.takeIntent.connect(async () => (await keepAlive()).takeCallIntentFull())
  accountReset.join(() => quietly(notifications().then((module) => module.forgetChatNotifications())))
}

export function wireSleep(): void {
  wakePeerForCall.connect(async (...call) => (await import('@/settings/push/callWake')).wakePeerForCall(...call))
  if (!isNativeAndroid() && !__WEB_SHELL__) return
  notePushAck.connect((...ack) => quietly(push().then((gateway) => gateway.notePushAck(...ack))))
  signOutSteps.join(disablePush)
  afterStart.join(
    atEachConnection(() =>
      quietly(import('@/settings/android/phoneDuties').then((duties) => duties.prepareForSleep())),
    ),
  )
  if (isNativeAndroid()) wirePhone()
}
