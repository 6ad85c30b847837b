import { ChannelChat } from '@/domvara/cards/ChannelChat'
import { ChannelPasswordCard } from '@/domvara/cards/ChannelPasswordCard'
import { PeopleCard } from '@/domvara/cards/PeopleCard'
import { PlayerCard } from '@/domvara/cards/PlayerCard'
import { ProposalsCard } from '@/domvara/cards/ProposalsCard'
import { ReactionBar, ReactionLayer } from '@/domvara/cards/Reactions'
import { VoiceCard } from '@/domvara/cards/VoiceCard'
import { leaveChannel } from '@/domvara/people/leaveChannel'
import { unlockSound } from '@/domvara/player/unlockSound'
import { CHANNEL_KIND_LABELS } from '@/domvara/screen/shownWords'
import { useShuttle } from '@/domvara/screen/useShuttle'
import { StageTiles } from '@/domvara/stage/StageTiles'
import type { ShuttleChannel } from '@/domvara/state/records'
import { Button } from '@/look/controls/Button'

/** The channel that the user is in. */
export function ChannelView({ channel }: { channel: ShuttleChannel }) {
  const soundUnlocked = useShuttle((state) => state.soundUnlocked)
  return (
    <div className="household-channel-view">
      <header className="household-title">
        <div>
          <small>{CHANNEL_KIND_LABELS[channel.kind]}</small>
          <h2>{channel.name}</h2>
        </div>
        {!soundUnlocked && (
          <Button icon="speaker-loud" onClick={unlockSound}>
            Включить звук
          </Button>
        )}
        <Button icon="phone-down" onClick={leaveChannel}>
          Выйти из каюты
        </Button>
      </header>
      <ReactionBar />
      <StageTiles />
      <div className="household-pair">
        <PeopleCard />
        <VoiceCard />
      </div>
      <ChannelChat />
      <PlayerCard />
      <div className="household-pair">
        <ProposalsCard />
        <ChannelPasswordCard />
      </div>
      <ReactionLayer />
    </div>
  )
}
