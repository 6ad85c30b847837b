import { useEffect, useState } from 'react'
import { applyShellDataset } from '@/core/platform/detect'
import { useSession } from '@/core/session/sessionStore'
import { storeLinkCard } from '@/link/book/deviceBook'
import { addRecentLink } from '@/link/book/recentLinks'
import { type DeskState, resetDeskState } from '@/link/desk/deskState'
import { grantTrustedAccess } from '@/link/grants/trustedGrants'
import { LinkHub } from '@/link/hub/LinkHub'
import { createLinkCode } from '@/link/pairing/pairingCode'
import { IDLE_SESSION, type LinkSessionState, useLinkSession } from '@/link/session/sessionState'
import { LinkSurfaces } from '@/link/window/RequestGate'
import { Card } from '@/look/controls/Card'
import { Dialog } from '@/look/dialogs/Dialog'
import { LookSwitch } from './LookSwitch'

const OWN = 'anna@kavinta.test'
const MY_NUMBER = '481203957'
/**
 * An empty `number` makes a plain contact: `prepare` gives such a person no link code and no
 * device card.
 */
const PEOPLE = [
  { jid: 'boris@kavinta.test', name: 'Борис', number: '120394857' },
  { jid: 'vera@kavinta.test', name: 'Вера Константинопольская-Длиннофамильная', number: '907214365' },
  { jid: 'gleb@kavinta.test', name: 'Глеб', number: '' },
  { jid: 'daria@kavinta.test', name: 'Дарья', number: '' },
]

interface State {
  /** A plain web page otherwise. */
  windows?: boolean
  /**
   * Empties the contacts, and with them the codes, cards and recent links made from them.
   */
  nobody?: boolean
  /**
   * A patch over the idle session; without it there is no session at all.
   */
  session?: Partial<LinkSessionState>
  desk?: Partial<DeskState>
  /** Something modal lies over the page. */
  dialog?: boolean
}

/**
 * Spread first in an entry, so that fields after it win, as `peerKind: 'windows'` does where the
 * other side is a Windows computer.
 */
const boris = { peer: PEOPLE[0]!.jid, peerName: 'Борис', peerKind: 'web', sid: 'sid000001' } as const
/**
 * Gives the ids `screen:1:0` and `screen:2:0`; the trusted grant in `prepare` names the first of
 * them.
 */
const monitors = [1, 2].map((at) => ({ id: `screen:${at}:0`, name: `Монитор ${at}` }))

/**
 * The keys are captions and, encoded, the `link` value in the address, so renaming one changes its
 * address too.
 */
const STATES: Record<string, State> = {
  'Компьютер Windows': { windows: true },
  Браузер: {},
  'Никого ещё нет': { nobody: true },
  'Ждём ответа': {
    session: { ...boris, phase: 'out', peerKind: 'windows', caller: true, note: 'Ждём подтверждения на компьютере.' },
  },
  'Запрос на компьютере': { windows: true, session: { ...boris, phase: 'in' }, dialog: true },
  'Запрос в браузере': { session: { ...boris, phase: 'in', peerKind: 'windows' } },
  'Выбор монитора': { windows: true, session: { ...boris, phase: 'up' }, desk: { role: 'host', open: true, monitors } },
  'Доверенный сеанс': {
    windows: true,
    session: { ...boris, phase: 'up', trusted: 'control' },
    desk: { role: 'host', open: true, monitors, sharing: true, armed: true, trusted: 'control' },
    dialog: true,
  },
  'Связь потеряна': {
    session: {
      ...boris,
      phase: 'ask',
      peerKind: 'windows',
      caller: true,
      win: true,
      note: 'Связь не вернулась за 30 с. Сеанс закрыт.',
    },
  },
}

/**
 * The order matters: storage is emptied before anything is written to it, and the session store is
 * filled last, after all waiting is done, so views already mounted do not see the session before
 * its surroundings exist.
 */
async function prepare({ windows, nobody, session, desk }: State): Promise<void> {
  if (windows)
    window.tremzorchat = {
      platform: 'win32',
      linkOpenPassword: () => Promise.resolve('48201937'),
      // Numbers the displays from 1 as text, which matches the `displayId` of the grant below.
      linkScreens: () =>
        Promise.resolve(
          monitors.map((one, at) => ({ ...one, displayId: `${at + 1}`, bounds: { x: 0, y: 0, width: 9, height: 9 } })),
        ),
      linkTunnels: () =>
        Promise.resolve({
          platform: 'win32',
          sshText: 'STATE=Stopped',
          tsFound: true,
          tsText: '{"BackendState":"Running"}',
        }),
    }
  // Clears everything this origin has stored, not only the link entries, so that nothing from an
  // earlier situation shows up.
  localStorage.clear()
  // The comparison turns a missing `windows` into a plain `false`; `undefined` would vanish from
  // the JSON.
  const enrolled = { id: MY_NUMBER, hash: 'made up', sealed: 'made up', allowPassword: windows === true }
  localStorage.setItem(`tremzor.link.enrollment.${OWN}`, JSON.stringify(enrolled))
  const people = nobody ? [] : PEOPLE
  const contacts = people.map(({ jid, name }) => ({ jid, name, subscription: 'both' }))
  useSession.setState({ jid: OWN, conn: 'online', contacts })
  // Only Борис and Вера have numbers. Борис alone is marked open and gets a recent link, dated two
  // hours back.
  for (const { jid, name, number } of people.filter((one) => one.number)) {
    await createLinkCode(OWN, MY_NUMBER, jid, number).catch(() => {}) // linked already, by the last visit
    storeLinkCard(OWN, { id: number, jid, kind: 'windows', open: jid === boris.peer, at: Date.now() })
    if (jid === boris.peer) addRecentLink(OWN, { jid, id: number, name, at: Date.now() - 7_200_000 })
  }
  // Made in every situation, even without contacts. It lasts an hour from now, so it is valid
  // whenever the page is opened.
  grantTrustedAccess(OWN, MY_NUMBER, {
    peer: boris.peer,
    mode: 'view',
    expiresAt: Date.now() + 3_600_000,
    sourceId: 'screen:1:0',
    displayId: '1',
    sourceName: 'Монитор 1',
  })
  applyShellDataset()
  resetDeskState(desk)
  // `true` replaces the state instead of merging into it, so `IDLE_SESSION` has to supply each
  // field the patch leaves out.
  useLinkSession.setState({ ...IDLE_SESSION, ...session }, true)
}

const noop = () => {}

/** One state in the whole window. */
export function LinkAlone({ title }: { title: string }) {
  // Holds back `LinkHub` until `prepare` is done, so its first render finds storage and stores
  // filled. `LinkSurfaces` mounts at once and follows the stores.
  const [ready, setReady] = useState(false)
  useEffect(() => {
    // An unknown title is staged as an empty state, the same as "Браузер".
    void prepare(STATES[title] ?? {}).then(() => setReady(true))
  }, [title])
  const [dialog, setDialog] = useState(STATES[title]?.dialog ?? false)
  // The switcher is hidden but still mounted, because its effect is what dresses the page.
  return (
    <div className="book-cabin">
      <div hidden>
        <LookSwitch />
      </div>
      {ready && <LinkHub />}
      <LinkSurfaces onOpenLink={noop} />
      {dialog && (
        <Dialog title="Что-то другое" onClose={() => setDialog(false)}>
          Запрос и «Остановить» остаются в досягаемости.
        </Dialog>
      )}
    </div>
  )
}

/** Each opens in the whole window, as the program shows it. */
export const Links = () => (
  <Card title="Линк">
    <div className="book-line">
      {Object.keys(STATES).map((title) => (
        <a key={title} href={`?link=${encodeURIComponent(title)}`}>
          {title}
        </a>
      ))}
    </div>
  </Card>
)
