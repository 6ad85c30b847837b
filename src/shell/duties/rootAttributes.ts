import { platformBridge } from '@/core/platform/bridgeTypes'
import { useSession } from '@/core/session/sessionStore'
import { useShell } from '@/shell/main/shellStore'
import { setAppBadge } from '@/xmpp/notify/appBadge'

/** Calls back with the value now and after each change of it. */
function follow<T>(read: () => T, tell: (value: T) => void): () => void {
  let last = read()
  tell(last)
  return () => {
    const value = read()
    if (Object.is(value, last)) return
    last = value
    tell(value)
  }
}

const flag = (on: boolean) => (on ? '1' : '')

/** What the style sheets, the program's icon and the window frame show of the session's state. */
export function publishState(): () => void {
  const { dataset } = document.documentElement
  const session = useSession.getState
  const checks = [
    follow(
      () => useShell.getState().screen === 'rooms',
      (on) => (dataset.rooms = flag(on)),
    ),
    follow(
      () => session().contacts.some(({ chatState }) => chatState === 'composing'),
      (on) => (dataset.composing = flag(on)),
    ),
    follow(
      () => session().totalUnread(),
      (count) => {
        dataset.unread = flag(count > 0)
        setAppBadge(count)
      },
    ),
    follow(
      () => session().conn,
      (conn) => (dataset.conn = conn),
    ),
    follow(
      () => Boolean(session().activeJid),
      (open) => document.body.classList.toggle('mobile-chat-open', open),
    ),
    follow(
      () => Boolean(session().jid),
      (signedIn) => platformBridge()?.windowTitleBar?.(signedIn ? 'space' : 'login'),
    ),
  ]
  const check = () => checks.forEach((run) => run())
  const undo = [useSession.subscribe(check), useShell.subscribe(check)]
  return () => undo.forEach((stop) => stop())
}
