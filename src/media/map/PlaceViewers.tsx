import { useState } from 'react'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid } from '@/core/jid'
import { rosterPeople } from '@/core/session/contactList'
import { useRosterPeople } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { ProfileAvatar } from '@/look/avatars/ProfileAvatar'
import { Button } from '@/look/controls/Button'
import { CheckRow } from '@/look/controls/Row'
import { Dialog } from '@/look/dialogs/Dialog'
import {
  hidePlace,
  hidePlaceFrom,
  isTicked,
  showPlace,
  showPlaceTo,
  usePlaceChoice,
} from '@/media/location/placeChoice'
import { isRosterLoaded } from '@/xmpp/roster/knownPeople'

interface Ticks {
  isTicked: (jid: string) => boolean
  onTick: (jid: string, isTicked: boolean) => void
}

function TickedPeople({ isTicked: isSeenBy, onTick }: Ticks) {
  const people = useRosterPeople()
  const { displayName } = useChatPrefs()
  const domain = useSession(({ jid }) => bareJid(jid).split('@')[1])
  if (people.length === 0) return <p className="ui-hint">В списке пока никого.</p>
  return (
    <div>
      {people.map((person) => {
        const jid = bareJid(person.jid)
        const title = displayName(person)
        return (
          <CheckRow
            key={jid}
            leading={<ProfileAvatar jid={jid} name={title} size={32} />}
            title={title}
            detail={jid !== `${title}@${domain}` && jid} // anybody with the password can add one, under any name
            label={title}
            checked={isSeenBy(jid)}
            onChange={(checked) => onTick(jid, checked)}
          />
        )
      })}
    </div>
  )
}

/** The user's contacts, with ticks at those who see his place while this device shows it. */
export function PlaceViewers() {
  const choice = usePlaceChoice()
  return (
    <TickedPeople
      isTicked={(jid) => isTicked(choice, jid)}
      onTick={(jid, isSeen) => (isSeen ? showPlaceTo(jid) : hidePlaceFrom([jid]))}
    />
  )
}

/** Nobody is ticked: whoever presses a name means to show his place to that one, and to no other. */
function AskForViewers({ onClose }: { onClose: () => void }) {
  const [ticked, setTicked] = useState<readonly string[]>([])
  return (
    <Dialog
      title="Кому видно ваше место"
      onClose={onClose}
      actions={
        <Button
          kind="filled"
          disabled={ticked.length === 0}
          onClick={() => {
            showPlace(ticked)
            onClose()
          }}
        >
          Показывать этим людям
        </Button>
      }
    >
      <p className="ui-hint">
        Отметьте, кому показывать ваше место. Это выбор только для этого устройства: от кого вы скрыты на других, оно не
        знает. Ещё вас увидят все, кто с вами в каюте.
      </p>
      <TickedPeople
        isTicked={(jid) => ticked.includes(jid)}
        onTick={(jid, isSeen) =>
          setTicked((before) => [...before.filter((other) => other !== jid), ...(isSeen ? [jid] : [])])
        }
      />
    </Dialog>
  )
}

/**
 * Shows the user's place, or hides it on all of his devices. Before this device shows it for the first time he says to
 * whom, in the `question`: only he knows whom he hides from on the others.
 */
export function usePlaceSwitch() {
  const [isAsking, setAsking] = useState(false)
  const isAnybodyThere = () => !isRosterLoaded() || rosterPeople(useSession.getState()).length > 0
  return {
    change: (on: boolean) => {
      if (!on) hidePlace()
      else if (!usePlaceChoice.getState().geoSeenBy && isAnybodyThere()) setAsking(true)
      else showPlace()
    },
    question: isAsking && <AskForViewers onClose={() => setAsking(false)} />,
  }
}
