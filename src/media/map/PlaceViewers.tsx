import { useState } from 'react'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid, localPart } from '@/core/jid'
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

/** The user's contacts, with ticks at those who see his place while this device shows it. */
export function PlaceViewers() {
  const people = useRosterPeople()
  const { displayName } = useChatPrefs()
  const choice = usePlaceChoice()
  if (people.length === 0)
    return (
      <p className="ui-hint">
        В списке пока никого.{choice.geoSeenBy ? '' : ' Когда появятся, им будет видно вас на карте.'}
      </p>
    )
  return (
    <div>
      {people.map((person) => {
        const jid = bareJid(person.jid)
        const title = displayName(person)
        const checked = isTicked(choice, jid)
        // Anybody with the password can add one, under any name.
        const isLater = !checked && !choice.geoDeny.includes(jid)
        return (
          <CheckRow
            key={jid}
            leading={<ProfileAvatar jid={jid} name={title} size={32} />}
            title={title}
            detail={isLater ? `${jid} · добавлен позже` : title !== localPart(jid) && jid}
            label={title}
            checked={checked}
            onChange={(isSeen) => (isSeen ? showPlaceTo(jid) : hidePlaceFrom([jid]))}
          />
        )
      })}
    </div>
  )
}

function AskForViewers({ onClose }: { onClose: () => void }) {
  const choice = usePlaceChoice()
  const isAnybodyTicked = useSession((session) =>
    rosterPeople(session).some(({ jid }) => isTicked(choice, bareJid(jid))),
  )
  return (
    <Dialog
      title="Кому видно ваше место"
      onClose={onClose}
      actions={
        <Button
          kind="filled"
          disabled={!isAnybodyTicked}
          onClick={() => {
            showPlace()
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
      <PlaceViewers />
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
