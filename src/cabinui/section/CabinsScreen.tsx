import { useCallback, useEffect, useEffectEvent, useLayoutEffect, useState } from 'react'
import { attempt } from '@/cabinui/attempt'
import { useCabinBar } from '@/cabinui/bar/barDoor'
import { CabinScreen } from '@/cabinui/screen/CabinScreen'
import { CabinList } from '@/cabinui/section/CabinList'
import { EMPTY_DRAFT } from '@/cabinui/section/newCabinDraft'
import { useCabinDetails } from '@/cabinui/section/useCabinDetails'
import { useSharedLink } from '@/cabinui/section/useSharedLink'
import { cabinList } from '@/cabins/list/cabinList'
import type { CabinRow } from '@/cabins/list/cabinListSnapshot'
import { useCabinSnapshot } from '@/cabins/list/useCabinSnapshot'
import { announce, onAnnounced } from '@/core/appBus'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { addBackHandler } from '@/core/window/backNavigation'
import { Card } from '@/look/controls/Card'
import { IconButton } from '@/look/controls/IconButton'
import { ScreenTitle } from '@/look/controls/ScreenTitle'
import './section.css'

interface CabinsScreenProps {
  /** A back step leaves the section. */
  onBack: () => void
  /** The user goes into a cabin. */
  onEnterCabin: () => void
}

/** The section of the cabins: their list, or the open one. */
export function CabinsScreen(props: CabinsScreenProps) {
  const account = useSession(({ jid }) => bareJid(jid))
  return <Cabins key={account} {...props} />
}

function Cabins({ onBack, onEnterCabin }: CabinsScreenProps) {
  const current = useCabinSnapshot((cabins) => cabins.current)
  /** The cabin whose screen is shown, and the one whose chat is: both end with it. */
  const [shown, setShown] = useState(current)
  const [chatOf, setChatOf] = useState<string | null>(null)
  const [draft, setDraft] = useState(EMPTY_DRAFT)
  const toList = useCallback(() => setShown(null), [])
  const { details, closeDetails } = useCabinDetails(toList)
  const { link, drop } = useSharedLink(current)
  if (shown !== null && shown !== current) setShown(null)
  if (chatOf !== null && chatOf !== current) setChatOf(null)
  const inCabin = !details && current !== null && shown === current
  const chatOpen = inCabin && chatOf === current
  const closeChat = useCallback(() => setChatOf(null), [])

  useLayoutEffect(() => {
    const tell = (atCabin: boolean) => {
      useCabinBar.setState({ atCabin })
      document.documentElement.toggleAttribute('data-at-cabin', atCabin) // a phone's toasts leave its buttons free
    }
    tell(inCabin)
    return () => tell(false)
  }, [inCabin])
  const showCurrent = useEffectEvent(() => {
    closeDetails()
    closeChat()
    setShown(useCabinSnapshot.getState().current)
  })
  const stepBack = useEffectEvent(() => {
    if (chatOpen) closeChat()
    else if (details) closeDetails()
    else if (inCabin) toList()
    else onBack()
    return true
  })
  useEffect(() => {
    const undo = [
      onAnnounced('tremzor-open-cabin', () => showCurrent()),
      onAnnounced('tremzor-close-cabin-chat', closeChat),
      addBackHandler(() => stepBack(), { priority: 'navigation' }),
    ]
    return () => undo.forEach((stop) => stop())
  }, [closeChat])

  const open = useCallback(
    ({ jid, here }: CabinRow) => {
      onEnterCabin()
      if (here) setShown(jid)
      attempt(() => (here ? cabinList.stayIn(jid) : cabinList.join(jid)))
    },
    [onEnterCabin],
  )
  const openWholeChat = () => {
    useSession.getState().setActive(current)
    announce('tremzor-hide-rooms')
  }

  if (details) return <CabinDetails cabin={details} onBack={closeDetails} />
  if (inCabin)
    return (
      <CabinScreen
        key={current}
        onBack={toList}
        chatOpen={chatOpen}
        onToggleChat={() => setChatOf(chatOpen ? null : current)}
        onCloseChat={closeChat}
        onChat={openWholeChat}
      />
    )
  return (
    <CabinList
      draft={draft}
      onDraft={(change) => setDraft((before) => ({ ...before, ...change }))}
      sharedLink={link}
      onDropLink={drop}
      onOpen={open}
    />
  )
}

/** For somebody who only asked about the cabin. */
const CabinDetails = ({ cabin, onBack }: { cabin: CabinRow; onBack: () => void }) => (
  <div className="cabins">
    <header className="cabins-head">
      <IconButton icon="arrow-left" label="К списку кают" onClick={onBack} />
      <ScreenTitle>Каюта</ScreenTitle>
    </header>
    <Card title={cabin.name}>
      <p>
        Участников: {cabin.occupants} · В голосе: {cabin.inVoice.length}
      </p>
    </Card>
  </div>
)
