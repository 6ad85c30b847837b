import { type ReactNode, useRef, useState, useSyncExternalStore } from 'react'
import { useGuestMode } from '@/core/account/guestMode'
import { bareJid } from '@/core/jid'
import { useMobileShell } from '@/core/platform/useMobileShell'
import { filterContactsByQuery } from '@/core/session/filterContacts'
import { useSession } from '@/core/session/sessionStore'
import { type DeskState, useDeskState } from '@/link/desk/deskState'
import { formatDeviceNumber } from '@/link/device/deviceNumber'
import { enrolledLinkId } from '@/link/device/enrollment'
import { ownLinkKind } from '@/link/frames/packet'
import { TrustedAccessConnectForm } from '@/link/grants/TrustedConnectForm'
import { TrustedAccessGrantPanel } from '@/link/grants/GrantPanel'
import { ConnectForm, RecentLinks, StatusStrip } from '@/link/hub/ConnectForm'
import { HostHeader } from '@/link/hub/HostHeader'
import { type LinkPersonRow, opensByPassword, preferredLinkCard, windowsNumbers } from '@/link/hub/hubLists'
import { ComputerPasswordForm, LinkedComputers } from '@/link/hub/LinkedComputers'
import { OwnDevice, OwnNumberBar } from '@/link/hub/OwnDevice'
import { LinkPeopleView } from '@/link/hub/PeopleView'
import { hasPeerPin, peerPinsVersion, subscribePeerPins } from '@/link/hub/savedPasswords'
import { useComputerPassword } from '@/link/hub/useComputerPassword'
import { useConnecting } from '@/link/hub/useConnecting'
import { useHubLists } from '@/link/hub/useHubLists'
import { LinkPairingPanel } from '@/link/pairing/PairingPanel'
import { connectTrusted } from '@/link/session/connectToComputer'
import { allowContact } from '@/link/session/deniedContacts'
import { useLinkSession } from '@/link/session/sessionState'
import { TunnelPanelHost } from '@/link/tunnels/TunnelPanelHost'
import { LinkSessionView } from '@/link/view/SessionView'
import { Badge } from '@/look/controls/Badge'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { Disclosure } from '@/look/controls/Disclosure'
import { EmptyState } from '@/look/controls/EmptyState'
import { IconButton } from '@/look/controls/IconButton'
import { Tabs } from '@/look/controls/Tabs'
import '@/link/link.css'
import './hub.css'

/** The page of "Линк". It begins anew with each account. */
export function LinkHub() {
  const guest = useGuestMode()
  const owner = useSession(({ jid }) => bareJid(jid))
  if (guest || !owner)
    return (
      <div className="link-hub">
        <Card>
          <EmptyState
            icon="link"
            title="Link"
            text="Номер, PIN и доступ без подтверждения – только в аккаунте семьи."
          />
        </Card>
      </div>
    )
  return <LinkScreen key={owner} owner={owner} />
}

function LinkScreen({ owner }: { owner: string }) {
  const [myNumber] = useState(() => enrolledLinkId(owner))
  const isUp = useLinkSession(({ phase }) => phase === 'up')
  const desk = useDeskState()
  if (isUp && desk.role === 'host')
    return (
      <div className="link-hub">
        <HostHeader desk={desk} />
        <LinkSessionView />
      </div>
    )
  return <LinkPage owner={owner} myNumber={myNumber} desk={desk} />
}

function LinkPage({ owner, myNumber, desk }: { owner: string; myNumber: string | null; desk: DeskState }) {
  const kind = ownLinkKind()
  const windows = kind === 'windows'
  const mobile = useMobileShell()
  const session = useLinkSession()
  const busy = session.phase !== 'idle' && session.phase !== 'ask'
  const locked = session.phase === 'up' && desk.role === 'host' && desk.armed
  const roster = useRef<HTMLElement>(null)
  const search = useRef<HTMLInputElement>(null)
  const lists = useHubLists(owner, myNumber)
  const own = useComputerPassword(owner, windows)
  const connecting = useConnecting({ owner, myNumber, busy, mobile, lists, roster, search })
  useSyncExternalStore(subscribePeerPins, peerPinsVersion)
  const { people, computers, recent, trusted } = lists

  const rows = filterContactsByQuery(people, connecting.query).map((person): LinkPersonRow => {
    const { jid } = person
    const id = lists.pairNumberOf(jid)
    const awaited = lists.isAwaited(jid)
    const paired = id !== undefined && !awaited
    const card = preferredLinkCard(lists.cards, jid)
    const numbers = windowsNumbers(lists.cards, jid)
    return {
      jid,
      name: person.name,
      allowed: !lists.isDenied(jid),
      picked: connecting.picked === jid,
      asking: connecting.asking === jid,
      saved: card?.kind === 'windows' && hasPeerPin(card.id),
      paired,
      hint: paired ? 'Запросить доступ' : 'Связать устройства',
      deviceInfo: id && `${awaited ? 'Код создан, ждём ответа' : 'Связано'} · ${formatDeviceNumber(id)}`,
      computers: numbers.length > 1 ? numbers : undefined,
      pinAccess: opensByPassword(card),
    }
  })

  const pairingWith = people.find(({ jid }) => jid === connecting.pairing)
  const pairing: ReactNode = myNumber && pairingWith && (
    <LinkPairingPanel
      key={`${myNumber} ${pairingWith.jid}`}
      owner={owner}
      deviceId={myNumber}
      peer={pairingWith.jid}
      name={pairingWith.name}
      busy={busy}
      targetNumber={connecting.target}
      mobile={mobile}
      onConnect={() => connecting.request(pairingWith.jid)}
      onClose={connecting.closePairing}
    />
  )

  const recentLinks = recent.length > 0 && !pairing && (
    <RecentLinks computers={recent} busy={busy} onConnect={connecting.request} />
  )
  const linked = (
    <LinkedComputers
      computers={computers}
      busy={busy}
      withTime={mobile}
      onConnect={connecting.request}
      onPassword={connecting.connectByPassword}
      onPair={connecting.pair}
    />
  )
  const linkedHead = (
    <h3>
      Связанные {mobile ? 'компьютеры' : 'устройства'} <span className="link-count">{computers.length}</span>
    </h3>
  )
  const peopleView = (
    <LinkPeopleView
      rows={rows}
      pin={connecting.pin}
      locked={locked}
      busy={busy}
      pairing={pairing}
      query={connecting.query}
      flatList={mobile}
      search={search}
      onQuery={connecting.setQuery}
      onPin={connecting.setPin}
      onNick={(jid, number) => (lists.isAwaited(jid) ? connecting.pair(jid) : connecting.request(jid, number))}
      onPair={connecting.pair}
      onPinNick={connecting.connectByPassword}
      onForget={connecting.askAgain}
      onAllow={allowContact}
    />
  )
  const trustedForm = (
    <TrustedAccessConnectForm
      contacts={trusted.filter(({ jid }) => !lists.isAwaited(jid))}
      busy={busy}
      sessionPeer={session.peer}
      sessionNote={session.note}
      flat={mobile}
      onConnect={connectTrusted}
      onOpenContacts={() => connecting.setTab('contacts')}
    />
  )

  if (mobile) {
    const asked = computers.find(({ jid }) => jid === connecting.asking)
    return (
      <div className="link-hub link-hub-phone">
        <OwnNumberBar kind={kind} myNumber={myNumber} own={own} />
        <StatusStrip />
        <Tabs
          label="Разделы Линка"
          tabs={[
            { id: 'connect', label: <Counted text="Подключить" count={computers.length} /> },
            { id: 'contacts', label: <Counted text="Контакты" count={people.length} /> },
            { id: 'access', label: 'Доступ' },
          ]}
          value={connecting.tab}
          onChange={connecting.setTab}
        >
          {connecting.tab === 'connect' && (
            <div className="link-page">
              {recentLinks}
              <section className="link-section" aria-label="Связанные устройства">
                {linkedHead}
                {asked && (
                  <ComputerPasswordForm
                    name={asked.name}
                    pin={connecting.pin}
                    busy={busy}
                    onPin={connecting.setPin}
                    onSubmit={() => connecting.connectByPassword(asked.jid)}
                  />
                )}
                {computers.length ? (
                  linked
                ) : (
                  <Card>
                    <strong>Нет связанных компьютеров</strong>
                    <p className="ui-hint">
                      Выберите контакт и отсканируйте QR-код с ПК – после этого подключение займёт одно нажатие.
                    </p>
                    <Button onClick={() => connecting.setTab('contacts')}>Выбрать контакт</Button>
                  </Card>
                )}
              </section>
              <Card>
                <header>
                  <span className="link-eyebrow">По номеру</span>
                  <h3>Подключиться к компьютеру</h3>
                </header>
                <ConnectForm connecting={connecting} busy={busy} />
              </Card>
            </div>
          )}
          {connecting.tab === 'contacts' && (
            <div className="link-page">
              {connecting.target && !pairing && (
                <div className="link-status" role="status">
                  <span>
                    Выберите владельца номера <b>{formatDeviceNumber(connecting.target)}</b>, чтобы связать устройства.
                  </span>
                  <IconButton icon="close" label="Скрыть подсказку" onClick={connecting.dropTarget} />
                </div>
              )}
              {peopleView}
            </div>
          )}
          {connecting.tab === 'access' && <div className="link-page">{trustedForm}</div>}
        </Tabs>
      </div>
    )
  }

  return (
    <div className="link-hub">
      <div className="link-first">
        <OwnDevice kind={kind} myNumber={myNumber} own={own} locked={locked} />
        <Card aria-label="Подключиться к компьютеру">
          <header>
            <span className="link-eyebrow">Удалённый экран</span>
            <h3>Подключиться к компьютеру</h3>
          </header>
          <ConnectForm connecting={connecting} busy={busy} />
          <StatusStrip />
          <p className="ui-hint">Защищено ключами пары · без ключей переписки · владелец подтверждает экран</p>
        </Card>
      </div>
      {recentLinks}
      {computers.length > 0 && !pairing && (
        <section className="link-section" aria-label="Связанные устройства">
          {linkedHead}
          {linked}
        </section>
      )}
      <section ref={roster}>{peopleView}</section>
      <section className="link-section" aria-label="Дополнительные настройки">
        <h3>Дополнительные настройки</h3>
        <div className="link-frame link-more">
          {trustedForm}
          {windows && myNumber && <TrustedAccessGrantPanel owner={owner} deviceId={myNumber} contacts={trusted} />}
          {windows && (
            <Disclosure icon="wrench" title="SSH и Tailscale" hint="Запуск служб этого компьютера">
              <TunnelPanelHost />
            </Disclosure>
          )}
        </div>
      </section>
    </div>
  )
}

const Counted = ({ text, count }: { text: string; count: number }) => (
  <>
    {text} <Badge muted count={count} label="всего" />
  </>
)
