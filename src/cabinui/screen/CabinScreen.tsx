import { useEffect, useRef, useState } from 'react'
import { cabinList } from '@/cabins/list/cabinList'
import { CabinChatPane } from '@/cabinui/chat/CabinChatPane'
import { CabinInviteDialog } from '@/cabinui/dialogs/CabinInviteDialog'
import { JournalDialog } from '@/cabinui/journal/JournalDialog'
import { CabinPeople } from '@/cabinui/people/CabinPeople'
import { memberJid } from '@/cabinui/people/tileState'
import { CabinAccessDialog } from '@/cabinui/screen/CabinAccessDialog'
import { CabinControls } from '@/cabinui/screen/CabinControls'
import { CabinHeader } from '@/cabinui/screen/CabinHeader'
import { CabinNotes } from '@/cabinui/screen/CabinNotes'
import { DancerPlace } from '@/cabinui/screen/DancerPlace'
import { useDanceFloor } from '@/cabinui/screen/useDanceFloor'
import { type OpenCabin, useOpenCabin } from '@/cabinui/screen/useOpenCabin'
import { ScreenPanel } from '@/cabinui/watching/ScreenPanel'
import { useScreenWatch } from '@/cabinui/watching/useScreenWatch'
import { useSteadyFunctions } from '@/chat/messages/steadyProps'
import { useRecognition } from '@/cabinui/tresic/RecognizedSong'
import { CABIN_VOICE_LIMIT } from '@/core/jid'
import { useSettings } from '@/core/settings/settingsStore'
import { CabinRecipientApproval } from '@/crypto/screens/CabinRecipientApproval'
import { OmemoContactDevicesDialog } from '@/crypto/screens/OmemoContactDevicesDialog'
import { RoomEncryptionReview } from '@/crypto/screens/RoomEncryptionReview'
import { Notice } from '@/look/controls/Notice'
import { OwnPeopleMap } from '@/media/map/OwnPeopleMap'
import type { DanceStyle } from '@/music/tags/danceStyle'
import { registerChatVisibility } from '@/xmpp/notify/chatVisibility'
import './cabin.css'

/** What the section keeps, since its back steps go through it. Lists and session are read with their hooks. */
interface CabinScreenProps {
  /** To the list; the talk goes on. */
  onBack: () => void
  /** The cabin's chat stands beside the people. */
  chatOpen: boolean
  onToggleChat: () => void
  onCloseChat: () => void
  /** Leaves the section for the whole chat. */
  onChat: () => void
}

const LINK_TEXTS = { reconnecting: 'Восстанавливаем голос…', connecting: 'Подключаемся к участникам…', lost: '' }

function voiceStatus({ voice, music }: OpenCabin): string {
  if (voice === 'joining') return 'Подключаем голос…'
  if (music.voiceWaits) return 'Ждём, чтобы войти в голос…'
  return voice === 'on' && music.voiceLink ? LINK_TEXTS[music.voiceLink] : ''
}

/** Who dances to the music: everybody in voice, always in the same order. */
const dancersOf = ({ musicLive, music: { members } }: OpenCabin): string[] =>
  musicLive
    ? members
        .flatMap(({ inVoice, nick }) => (inVoice ? [nick] : []))
        .toSorted()
        .slice(0, CABIN_VOICE_LIMIT)
    : []

/** The open cabin. Made anew for each cabin and account. */
export function CabinScreen({ onBack, chatOpen, onToggleChat, onCloseChat, onChat }: CabinScreenProps) {
  const cabin = useOpenCabin()
  const { room, name, account, voice, music, media, sharers, compact } = cabin
  const hideVideo = useSettings((settings) => settings.cabinHideVideo)
  const recognized = useRecognition(room)
  const [dialog, setDialog] = useState<'invite' | 'access' | 'journal'>()
  const [devices, setDevices] = useState<{ jid: string; name: string }>()
  const [mapShown, setMapShown] = useState(false)
  const [facesHidden, setFacesHidden] = useState(false)
  const [danceStyle, setDanceStyle] = useState<DanceStyle>('groove')
  const chatToggle = useRef<HTMLButtonElement>(null)
  const [floor, floorPlace] = useDanceFloor()
  const { watch, view } = useScreenWatch({
    account,
    room,
    sharers,
    disabled: hideVideo || (chatOpen && compact),
    media,
  })

  // The room may be the active chat; it is only looked at in the pane, which says so itself.
  useEffect(() => registerChatVisibility(account, room, () => false), [account, room])
  if (facesHidden && !cabin.musicLive) setFacesHidden(false)

  const chat = useSteadyFunctions({
    onClose() {
      onCloseChat()
      requestAnimationFrame(() => chatToggle.current?.focus())
    },
    onOpenFullChat: onChat,
  })
  const toggleMap = () => {
    if (chatOpen && compact) onCloseChat()
    setMapShown(!mapShown)
  }
  const status = voiceStatus(cabin)
  const dancers = dancersOf(cabin)
  const layout = compact ? ' cabin-compact' : chatOpen ? ' cabin-beside-chat' : ''
  return (
    <section className={`cabin-screen${layout}`} aria-label={name}>
      {voice === 'on' ? (
        <RoomEncryptionReview room={room} />
      ) : (
        <CabinRecipientApproval
          room={room}
          name={name}
          journalOpen={dialog === 'journal'}
          onJournal={() => setDialog('journal')}
          onDecline={async () => {
            await cabinList.declineEntry(room)
          }}
        />
      )}
      {dancers.length > 0 && (
        <DancerPlace
          queue={cabin.playsQueue}
          dancers={dancers}
          floor={floor}
          recognizedTrack={recognized?.status === 'matched' ? recognized : undefined}
          onStyleChange={setDanceStyle}
        />
      )}
      <CabinHeader
        cabin={cabin}
        danceStyle={dancers.length > 0 ? danceStyle : undefined}
        mapShown={mapShown}
        facesHidden={facesHidden}
        onBack={onBack}
        onFaces={() => setFacesHidden(!facesHidden)}
        onInvite={() => setDialog('invite')}
        onAccess={() => setDialog('access')}
        onJournal={() => setDialog('journal')}
        onMap={toggleMap}
      />
      <div className="cabin-work">
        <div className="cabin-main">
          <CabinNotes cabin={cabin} />
          <p className="cabin-voice-status" role="status">
            {status && <span>{status}</span>}
          </p>
          <ScreenPanel
            room={room}
            sharers={sharers}
            media={media.room === room ? media : null}
            deafened={music.deafened}
            watch={watch}
            view={view}
          />
          {mapShown ? (
            <OwnPeopleMap
              variant="room"
              room={room}
              people={music.members.map((member) => ({ ...member, jid: memberJid(member, cabin.cabin) }))}
            />
          ) : (
            <CabinPeople
              cabin={cabin}
              onlyFilmed={facesHidden}
              showDevices={(jid, name) => setDevices({ jid, name })}
              watchScreen={(nick) => void watch.request(nick, true)}
            />
          )}
          {!mapShown && <div ref={floorPlace} className="cabin-floor" />}
        </div>
        {chatOpen && <CabinChatPane account={account} room={room} name={name} inVoice={voice === 'on'} {...chat} />}
      </div>
      <CabinControls cabin={cabin} chatOpen={chatOpen} onToggleChat={onToggleChat} chatToggle={chatToggle} />
      {(music.notice || music.error) && (
        <div className="cabin-news">
          {music.notice && <Notice>{music.notice}</Notice>}
          {music.error && <Notice tone="error">{music.error}</Notice>}
        </div>
      )}
      <CabinInviteDialog room={room} name={name} open={dialog === 'invite'} onClose={() => setDialog(undefined)} />
      {dialog === 'access' && <CabinAccessDialog cabin={cabin} onClose={() => setDialog(undefined)} />}
      {dialog === 'journal' && <JournalDialog onClose={() => setDialog(undefined)} />}
      {devices && (
        <OmemoContactDevicesDialog
          peerJid={devices.jid}
          peerName={devices.name}
          onClose={() => setDevices(undefined)}
        />
      )}
    </section>
  )
}
