import { PeerMenu } from '@/domvara/cards/PeerMenu'
import { personSettings } from '@/domvara/people/personSettings'
import { handDjSign } from '@/domvara/player/djSign'
import { useView } from '@/domvara/screen/screenView'
import { firstLetter, shownName } from '@/domvara/screen/shownWords'
import { useShuttle, useShuttleMedia } from '@/domvara/screen/useShuttle'
import type { PersonSettings, ShuttleParticipant } from '@/domvara/state/records'
import { Button } from '@/look/controls/Button'

/** The user's own microphone counts as speech from here on. */
const SPEAKING_LEVEL = 0.08

interface Doing {
  hasSign: boolean
  connected: boolean
  peer?: { micOn: boolean; cameraOn: boolean; screenOn: boolean }
  settings: PersonSettings
}

/** What a person is doing, and what the user set for him. */
export function personTags(person: ShuttleParticipant, { hasSign, connected, peer, settings }: Doing): string[] {
  const tags: (string | false | undefined)[] = [
    hasSign && 'тремзор',
    person.onAir && 'в эфире',
    connected && !person.onAir && peer && (peer.micOn ? 'микрофон вкл.' : 'микрофон выкл.'),
    peer?.cameraOn && 'камера',
    (peer?.screenOn || person.screen) && 'экран',
    person.deafened && 'не слышит',
    settings.muted ? 'заглушён для вас' : settings.volume !== 100 && `громкость ${settings.volume}%`,
  ]
  return tags.filter((tag): tag is string => Boolean(tag))
}

interface PersonRowProps {
  person: ShuttleParticipant
  menuOpen: boolean
  onMenu: (open: boolean) => void
}

export function PersonRow({ person, menuOpen, onMenu }: PersonRowProps) {
  const { report } = useView()
  const { peerId, name, self } = person
  const { djId, selfId, settings, isLoud } = useShuttle((state) => ({
    djId: state.playback.djId,
    selfId: state.selfId,
    settings: personSettings(peerId),
    isLoud: self && state.micLevel > SPEAKING_LEVEL,
  }))
  const { connected, peer, isHeard } = useShuttleMedia((media) => ({
    connected: media.connected,
    peer: media.peers.get(peerId),
    isHeard: media.speaking.includes(peerId),
  }))
  const shown = shownName(person)
  const tags = personTags(person, { hasSign: djId === peerId, connected, peer, settings })
  const speaks = isHeard || isLoud ? ' household-speaking' : ''
  const onAir = person.onAir ? ' household-on-air' : ''
  return (
    <li>
      <div className={`household-person${speaks}${onAir}`}>
        <button
          type="button"
          className="household-person-main"
          disabled={self}
          aria-expanded={self ? undefined : menuOpen}
          onClick={() => onMenu(!menuOpen)}
          onContextMenu={(event) => {
            event.preventDefault()
            onMenu(true)
          }}
        >
          <span className="household-letter" aria-hidden="true">
            {firstLetter(shown)}
          </span>
          <span className="household-grow">
            <strong>
              {shown}
              {self && ' (вы)'}
            </strong>
            {shown !== name && <small> · {name}</small>}
            <small className="household-tags">{tags.join(' · ') || 'слушает'}</small>
          </span>
        </button>
        {djId === selfId && !self && (
          <Button small onClick={() => report(handDjSign(peerId), `Знак передан: ${name}.`)}>
            Передать знак
          </Button>
        )}
      </div>
      {menuOpen && !self && <PeerMenu person={person} />}
    </li>
  )
}
