import { useState } from 'react'
import { PersonRow } from '@/domvara/cards/PersonRow'
import { useShuttle } from '@/domvara/screen/useShuttle'
import { Card } from '@/look/controls/Card'

/** Who is in the channel. */
export function PeopleCard() {
  const participants = useShuttle((state) => state.participants)
  const [menuOf, setMenuOf] = useState<string | null>(null)
  return (
    <Card title={`В каюте · ${participants.length}`}>
      <ul className="household-people">
        {participants.map((person) => (
          <PersonRow
            key={person.peerId}
            person={person}
            menuOpen={menuOf === person.peerId}
            onMenu={(open) => setMenuOf(open ? person.peerId : null)}
          />
        ))}
      </ul>
    </Card>
  )
}
