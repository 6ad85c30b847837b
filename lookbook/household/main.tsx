/*
 * Mounts a page that shows the shuttle screen in a chosen sample state or in a live trial. The
 * chosen id sits in one state value; an effect passes it on to the stores, and the screen is drawn
 * beside it without props.
 */
import { useEffect, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { InRoomBar } from '@/domvara/bar/InRoomBar'
import { ShuttleScreen } from '@/domvara/screen/ShuttleScreen'
import { setShuttleMediaState } from '@/domvara/state/mediaState'
import { setShuttleState } from '@/domvara/state/shuttleState'
import { receiveChat } from '@/domvara/talk/channelChat'
import { Chip } from '@/look/controls/Chip'
import '@/look/theme/theme.css'
import '../lookbook.css'
import { LookSwitch } from '../LookSwitch'
import './household.css'
import { householdStates, showHousehold } from './householdStates'
import { setStorage, startTrial } from './trialHousehold'

/** What no button does, a test does through these. */
Object.assign(window, { household: { setShuttleState, setShuttleMediaState, receiveChat } })

const query = new URLSearchParams(location.search)

function Storage() {
  const [works, setWorks] = useState(true)
  // Runs on mount too, and effects of children run before those of the parent: storage is set to
  // working again before startTrial reads it.
  useEffect(() => setStorage(works), [works])
  return (
    <Chip selected={works} onClick={() => setWorks(!works)}>
      Хранилище
    </Chip>
  )
}

function HouseholdBook() {
  // The address may name the first state, as in ?state=karaoke.
  const [shown, setShown] = useState(query.get('state') ?? 'dj')
  const isTrial = shown === 'try'
  // startTrial returns its own clean-up, which React runs before the next state is shown;
  // showHousehold returns nothing.
  useEffect(() => (isTrial ? startTrial() : showHousehold(shown)), [shown, isTrial])
  const bare = query.has('bare') // for pictures of the screen alone
  // The key remounts the screen for each state, so no local state carries over.
  return (
    <div className="household-book" data-bare={bare || undefined}>
      <div hidden={bare}>
        <LookSwitch />
      </div>
      {!bare && (
        <nav className="household-states">
          <Chip selected={isTrial} onClick={() => setShown('try')}>
            Попробовать
          </Chip>
          {isTrial && <Storage />}
          {Object.entries(householdStates).map(([id, { title }]) => (
            <Chip key={id} selected={id === shown} onClick={() => setShown(id)}>
              {title}
            </Chip>
          ))}
        </nav>
      )}
      <main>{shown === 'bar' ? <InRoomBar onOpen={() => setShown('dj')} /> : <ShuttleScreen key={shown} />}</main>
    </div>
  )
}

createRoot(document.getElementById('root')!).render(<HouseholdBook />)
