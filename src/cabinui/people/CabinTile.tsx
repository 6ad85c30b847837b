import { type CSSProperties, memo, type MouseEvent } from 'react'
import { CabinCamera } from '@/cabinui/people/CabinCamera'
import { SHOWS_SCREEN_TEXT, tileLabel, type TileState, WATCHES_SCREEN_TEXT } from '@/cabinui/people/tileState'
import { voiceLinkStateText } from '@/cabinui/people/voiceStars'
import { audioBadgeLabel } from '@/callui/stage/audioBadges'
import { ParticipantAudioBadges } from '@/callui/stage/ParticipantAudioBadges'
import { useProfileLevel } from '@/callui/useProfileLevel'
import { sameData } from '@/core/session/contactList'
import { Icon } from '@/look/icons/Icon'
import { MENU_WIDTH } from '@/look/menu/placement'
import { PlanetAvatar } from '@/look/planets/PlanetAvatar'
import './people.css'

/** Where a member's menu opens. */
export interface MemberMenuPlace {
  nick: string
  x: number
  y: number
  /** The tile. */
  opener: Element
}

interface CabinTileProps {
  tile: TileState
  /** His camera; a stream never equals another one. */
  video?: MediaStream
  /** Always the same function. */
  onMenu: (place: MemberMenuPlace) => void
}

/** One member. The session tells of itself twice a second: a tile is drawn anew only when it says something else. */
export const CabinTile = memo(
  function CabinTile({ tile, video, onMenu }: CabinTileProps) {
    const { nick, name, isMe, inVoice, speaking, audio, camOn, sharing, watching } = tile
    const forms = { mine: isMe, speaking, away: !inVoice, muted: audio.locallyMuted, filmed: video }
    const names = Object.entries(forms).flatMap(([name, on]) => (on ? [`cabin-tile-${name}`] : []))
    const openMenu = (event: MouseEvent<HTMLDivElement>) => {
      event.preventDefault()
      const { left, bottom } = event.currentTarget.getBoundingClientRect()
      onMenu({ nick, x: Math.min(left, innerWidth - MENU_WIDTH), y: bottom + 4, opener: event.currentTarget })
    }
    const words = (
      <>
        <bdi className="ui-cut">{isMe ? 'Вы' : name}</bdi>
        {camOn && (
          <span className="cabin-tile-badge">
            <Icon name="camera" size={15} />
          </span>
        )}
        <CabinScreenBadges sharing={sharing} watching={watching} />
      </>
    )
    return (
      <div
        className={['cabin-tile', ...names].join(' ')}
        data-one-press
        onClick={isMe ? undefined : openMenu}
        onContextMenu={isMe ? undefined : openMenu}
      >
        <CabinTilePlanet tile={tile} video={video} />
        {isMe ? (
          <span className="cabin-tile-name">{words}</span>
        ) : (
          <button
            type="button"
            className="cabin-tile-name"
            title={`${name}: громкость, написать, позвать, позвонить`}
            aria-label={tileLabel(tile)}
          >
            {words}
          </button>
        )}
      </div>
    )
  },
  (before, now) => before.video === now.video && before.onMenu === now.onMenu && sameData(before.tile, now.tile),
)

/** The member himself: as he looks into his camera, or as the planet of his level. */
function CabinTilePlanet({ tile, video }: Pick<CabinTileProps, 'tile' | 'video'>) {
  const { name, jid, audio, stars } = tile
  const level = useProfileLevel(jid)
  return (
    <span className="cabin-tile-picture" title={audioBadgeLabel(audio) || undefined}>
      {video ? (
        <CabinCamera stream={video} nick={name} />
      ) : (
        <span className="cabin-planet">
          <PlanetAvatar level={level} size={64} flat />
        </span>
      )}
      {stars.map((star, at) => (
        <i
          key={star.pair}
          role="img"
          className={`cabin-star cabin-star-${star.state}`}
          title={voiceLinkStateText(star)}
          aria-label={voiceLinkStateText(star)}
          style={{ '--at': `${(at / stars.length) * 360 - 38}deg`, color: star.color } as CSSProperties}
        >
          <Icon name="star" size={14} />
        </i>
      ))}
      <span className="cabin-tile-audio">
        <ParticipantAudioBadges {...audio} />
      </span>
    </span>
  )
}

function CabinScreenBadges({ sharing, watching }: { sharing: boolean; watching: boolean }) {
  const badge = (icon: 'screen-share' | 'eye', text: string) => (
    <span role="img" className="cabin-tile-badge" title={text} aria-label={text}>
      <Icon name={icon} size={15} />
    </span>
  )
  return (
    <>
      {sharing && badge('screen-share', SHOWS_SCREEN_TEXT)}
      {watching && badge('eye', WATCHES_SCREEN_TEXT)}
    </>
  )
}
