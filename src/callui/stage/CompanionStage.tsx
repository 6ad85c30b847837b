import { useEffect, useState } from 'react'
import { type AudioFlags, audioBadgeLabel, participantAudioFlags } from '@/callui/stage/audioBadges'
import { ParticipantAudioBadges } from '@/callui/stage/ParticipantAudioBadges'
import { CABIN_VOICE_LIMIT } from '@/core/jid'
import { windowMode } from '@/core/window/windowMode'
import { PlanetAvatar } from '@/look/planets/PlanetAvatar'
import './stage.css'

export interface CompanionPerson extends AudioFlags {
  id: string
  name: string
  /** Stands on the planet instead of the name's first one. */
  letter?: string
  /** Of the profile, 1 to 25. */
  level?: number
  /** False while the connection is still being made. */
  active?: boolean
  muted?: boolean
}

/** From 0 to 1, by the person's id. */
export type VoiceLevels = Readonly<Record<string, number>>

const READ_MS = 250
const HEARD = 0.035
const TURN = 2 * Math.PI
const DOTS = Array.from({ length: 48 }, (_, i) => i)

/** Where person i of n stands, in percent of the stage. Two face each other; more go clockwise from the top. */
function companionPlace(i: number, n: number): { x: number; y: number } {
  const angle = n === 2 ? Math.PI * (i + 1) : (i / Math.max(1, n)) * TURN - Math.PI / 2
  return { x: 50 + 33 * Math.cos(angle), y: 48 + 31 * Math.sin(angle) }
}

/** Who speaks now; the same array until that changes. */
function useSpeaking(people: readonly CompanionPerson[], readLevels?: () => VoiceLevels): readonly string[] {
  const [heard, setHeard] = useState<readonly string[]>([])
  useEffect(() => {
    if (!readLevels) return undefined
    const read = () => {
      if (windowMode() !== 'shown') return
      const loud = Object.entries(readLevels()).flatMap(([id, level]) => (level > HEARD ? [id] : []))
      setHeard((before) => (before.join('\n') === loud.join('\n') ? before : loud))
    }
    read()
    const timer = setInterval(read, READ_MS)
    return () => clearInterval(timer)
  }, [readLevels])
  return people.flatMap((person) => {
    const { micMuted, moderated } = participantAudioFlags(person)
    return heard.includes(person.id) && !micMuted && !moderated ? [person.id] : []
  })
}

interface CompanionStageProps {
  people: readonly CompanionPerson[]
  /** Always the same function. */
  readLevels?: () => VoiceLevels
}

/** The people of a conversation on their orbit. A line lights to whoever speaks. */
export function CompanionStage({ people, readLevels }: CompanionStageProps) {
  const shown = people.slice(0, CABIN_VOICE_LIMIT)
  const speaking = useSpeaking(shown, readLevels)
  const places = shown.map((person, i) => ({ ...companionPlace(i, shown.length), person }))
  const compact = shown.length > 6
  return (
    <div className={`companions${compact ? ' companions-compact' : ''}`} role="group" aria-label="Тремзоры разговора">
      <svg viewBox="0 0 100 100" aria-hidden>
        <ellipse className="companions-orbit" cx={50} cy={48} rx={33} ry={31} />
        <ellipse className="companions-orbit companions-orbit-inner" cx={50} cy={48} rx={24} ry={22} />
        {DOTS.map((dot) => (
          <circle
            key={dot}
            cx={50 + 44 * Math.cos((dot / 48) * TURN)}
            cy={48 + 42 * Math.sin((dot / 48) * TURN)}
            r={dot % 4 === 0 ? 0.3 : 0.13}
          />
        ))}
        {places.map(({ x, y, person }) => (
          <line key={person.id} x1={50} y1={48} x2={x} y2={y} />
        ))}
      </svg>
      <span className="companions-turning" aria-hidden>
        <svg viewBox="0 0 100 100">
          <circle cx={50} cy={50} r={50} pathLength={12} />
        </svg>
      </span>
      {places.map(
        ({ x, y, person }) => speaking.includes(person.id) && <VoiceLine key={person.id} dx={x - 50} dy={y - 48} />,
      )}
      <div className="companions-middle" aria-hidden>
        <b>ТРЕМЗОР</b>
        <span>
          {shown.length} / {CABIN_VOICE_LIMIT}
        </span>
      </div>
      {places.map(({ x, y, person }) => (
        <Companion
          key={person.id}
          person={person}
          at={{ left: `${x}%`, top: `${y}%` }}
          size={compact ? 40 : 54}
          speaking={speaking.includes(person.id)}
        />
      ))}
    </div>
  )
}

/** From the middle to a speaker, in percent of the stage. */
const VoiceLine = ({ dx, dy }: { dx: number; dy: number }) => (
  <i
    className="companions-voice"
    style={{ rotate: `${Math.atan2(dy, dx)}rad`, clipPath: `inset(0 ${100 - Math.hypot(dx, dy)}% 0 0)` }}
    aria-hidden
  />
)

interface CompanionProps {
  person: CompanionPerson
  at: { left: string; top: string }
  size: number
  speaking: boolean
}

function Companion({ person, at, size, speaking }: CompanionProps) {
  const { name, letter = name, level = 1, active = true } = person
  const flags = participantAudioFlags(person)
  const muted = audioBadgeLabel(flags)
  const words = [name, speaking && 'говорит', !active && 'соединение', muted].filter(Boolean)
  const state = `${speaking ? ' companion-speaking' : ''}${active ? '' : ' companion-waiting'}`
  return (
    <div className={`companion${state}`} style={at} role="group" aria-label={words.join(', ')}>
      <span className="companion-planet" title={muted || undefined}>
        <PlanetAvatar level={level} size={size} letter={letter} />
      </span>
      <span className="companion-name">
        <ParticipantAudioBadges {...flags} />
        <span className="ui-cut" title={name}>
          <bdi>{name}</bdi>
        </span>
      </span>
    </div>
  )
}
