import { type ReactNode, useState } from 'react'
import { roomCallManager } from '@/cabinmedia/voice/roomCallManager'
import { CallButton } from '@/callui/CallButton'
import type { GroupCallPerson } from '@/callui/group/groupCallPeople'
import { useGroupCall } from '@/callui/group/groupCallView'
import { CompanionStage, type VoiceLevels } from '@/callui/stage/CompanionStage'
import { CALL_TOOLBAR } from '@/callui/window/CallControls'
import { CallReportPanel } from '@/callui/window/CallReportPanel'
import { openOmemoDevices } from '@/chat/menus/ContactDevices'
import { changeReader } from '@/chat/open/GroupMembersPanel'
import { bareJid, CABIN_VOICE_LIMIT } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { ProfileAvatar } from '@/look/avatars/ProfileAvatar'
import { Button } from '@/look/controls/Button'
import { Row } from '@/look/controls/Row'
import { CLEAR_OF_TOASTS } from '@/look/overlay/toastPlace'
import '@/callui/window/call.css'
import './groupCall.css'

interface GroupCallCardProps {
  name: string
  room: string
  people: readonly GroupCallPerson[]
  reportOpen: boolean
  act: { toggleReport: () => void; minimize: () => void; callIn: () => void; leave: () => void }
  /** Microphone and output. */
  voice: ReactNode
}

/** How loud each one is, by nick. */
function readLevels(): VoiceLevels {
  const { local, remote } = roomCallManager.speakingLevels()
  const own = roomCallManager.snapshot()?.myNick
  return { ...Object.fromEntries(remote), ...(own !== undefined && { [own]: local ?? 0 }) }
}

/**
 * Whoever waits for the user's decision stands first: the list may be longer than its place. The next ones come after
 * him, and he stays there once he is heard: no button moves under a finger.
 */
function useWaitingFirst(people: readonly GroupCallPerson[]): GroupCallPerson[] {
  const [waited] = useState(() => new Set<string>())
  for (const { id, waits } of people) if (waits && waits !== 'refused') waited.add(id)
  const first = [...waited].flatMap((nick) => people.filter(({ id }) => id === nick))
  return [...first, ...people.filter(({ id }) => !waited.has(id))]
}

/** The call of a group in full, in the bands of any call: who it is, the people, the buttons. */
export function GroupCallCard({ name, room, people, reportOpen, act, voice }: GroupCallCardProps) {
  const listed = useWaitingFirst(people)
  return (
    <div className="call-frame">
      <section className="call-card">
        <header className="call-head" {...{ [CLEAR_OF_TOASTS]: '' }}>
          <ProfileAvatar name={name} jid={room} size={56} />
          <div className="call-who">
            <small>Звонок группы</small>
            <h2 className="ui-cut" title={name}>
              <bdi>{name}</bdi>
            </h2>
            <p className="call-line" role="status">
              {people.length > 1
                ? `Участников: ${people.length} / ${CABIN_VOICE_LIMIT}`
                : 'Пока вы одни – заходите, кто хочет'}
            </p>
          </div>
          <CallButton
            small
            icon="log"
            label="Отчёт о звонке – что происходит с соединением"
            pressed={reportOpen}
            onClick={act.toggleReport}
          />
          <CallButton small icon="chat" label="В чат (звонок продолжается)" onClick={act.minimize} />
        </header>
        <div className="call-stage">
          <div className="call-group">
            <div className="call-group-orbit">
              <CompanionStage people={people} readLevels={readLevels} />
            </div>
            <ul tabIndex={0} aria-label="Участники звонка">
              {listed.map((person) => (
                <Person key={person.id} person={person} onAllow={() => void letRead(room, person.jid)} />
              ))}
            </ul>
          </div>
          {reportOpen && (
            <div className="call-panel">
              <CallReportPanel onClose={act.toggleReport} />
            </div>
          )}
        </div>
        <div {...CALL_TOOLBAR} className="call-controls">
          <div className="call-group-buttons">
            {voice}
            <Button icon="chat" title="Написать в чат, что звонок начался" onClick={act.callIn}>
              Позвать
            </Button>
          </div>
          <CallButton className="call-end" icon="phone-off" label="Выйти из звонка" tone="drop" onClick={act.leave} />
        </div>
      </section>
    </div>
  )
}

/** Who may read the user in the group hears him, too. */
const letRead = (room: string, jid: string): Promise<void> =>
  changeReader(bareJid(useSession.getState().jid), room, jid, true)

/** The call waits in its bar meanwhile, within reach. */
function compareFingerprint(jid: string): void {
  useGroupCall.setState({ minimized: true })
  openOmemoDevices(jid)
}

interface PersonProps {
  person: GroupCallPerson
  onAllow: () => void
}

const Person = ({ person: { name, jid, color, line, active, failed, waits }, onAllow }: PersonProps) => (
  <li className={failed && !waits ? 'call-group-failed' : undefined}>
    <Row
      leading={<ProfileAvatar name={name} jid={jid} color={color} size={36} />}
      title={
        <b>
          <bdi>{name}</bdi>
        </b>
      }
      detail={line}
    >
      {active && <i className="call-group-live" />}
      {waits === 'undecided' && (
        <Button small onClick={onAllow}>
          Разрешить
        </Button>
      )}
      {waits === 'unconfirmed' && (
        <Button small icon="lock" onClick={() => compareFingerprint(jid)}>
          Сверить
        </Button>
      )}
    </Row>
  </li>
)
