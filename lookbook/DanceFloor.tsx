/*
 * Runs the dance loop on a stage, with controls for the dancers, their style and move, and the
 * music. A chosen song is synthesised and played in a loop, and its audio node feeds the reader
 * whose frames drive the dance. The same frames go to a probe, which prints what a separate rhythm
 * clock and classifier make of them. The setup lives in one effect that depends on every control,
 * so a change of any of them ends the dance and the song and starts both anew.
 */
import { useEffect, useRef, useState } from 'react'
import { startDance } from '@/dancer/danceLoop'
import type { DanceAudioFrame } from '@/dancer/ear/danceFrame'
import { createDanceReader, type DanceReader } from '@/dancer/ear/danceReader'
import type { MoveName } from '@/dancer/moves/moveName'
import { RhythmClock } from '@/dancer/rhythm/rhythmClock'
import { DanceStyleClassifier } from '@/dancer/style/styleClassifier'
import { playSong, SCORES, SONG_RATE } from '@/dancer/testing/songs'
import { Chip } from '@/look/controls/Chip'
import { Select } from '@/look/controls/Field'
import { Slider } from '@/look/controls/Slider'
import { DANCE_STYLE_LABELS, DANCE_STYLES, type DanceStyle } from '@/music/tags/danceStyle'

type Kind = keyof typeof SCORES
const KINDS = Object.keys(SCORES) as Kind[]
/**
 * One name for each of the ten dancers the slider allows, in Latin and Cyrillic and one of them
 * long. A larger `dancers` in the address still gives ten, because `slice` ends with the list.
 */
const NAMES = [
  'anna',
  'boris',
  'vera',
  'gleb',
  'Дарья',
  'egor',
  'zhanna',
  'игорь',
  'константин-константинопольский',
  'lev',
]
const query = new URLSearchParams(location.search)

/** Plays a song in a loop; the answer ends it. */
function play(kind: Kind, bpm: number): { node: AudioNode; stop: () => void } {
  const context = new AudioContext({ latencyHint: 'playback' })
  // The length is 64 whole beats, so the beat runs on evenly over the seam of the loop. At 125 a
  // minute a beat lasts 0.48 s and the song 30.72 s.
  const samples = playSong({ kind, bpm, from: 0, seconds: (60 / bpm) * 64 })
  // The buffer carries the rate the song was made at; the context resamples it if its own rate
  // differs.
  const buffer = context.createBuffer(1, samples.length, SONG_RATE)
  buffer.copyToChannel(samples, 0)
  const song = new AudioBufferSourceNode(context, { buffer, loop: true })
  // Passes the sound on unchanged and serves as the point where the reader can listen while the
  // song also goes to the speakers.
  const node = new GainNode(context)
  song.connect(node).connect(context.destination)
  song.start()
  // Closing the context also silences the source and frees the audio device; nobody waits for its
  // promise.
  return { node, stop: () => void context.close() }
}

/** What an ear of its own makes of the same frames. */
function createProbe(panel: HTMLElement) {
  const rhythm = new RhythmClock()
  const classifier = new DanceStyleClassifier()
  // Relies on the order of the panel's children in `DanceFloor`: first the `i` as the lamp, then
  // the `span` for the words.
  const [lamp, words] = [...panel.children] as [HTMLElement, HTMLElement]
  return (frame: DanceAudioFrame | null) => {
    const now = performance.now()
    rhythm.update(now, frame)
    const heard = rhythm.rhythm
    const style = classifier.update(now, frame, heard)
    // The fourth power turns a smooth wave into a short flash on the beat: opacity is 1 at phase
    // 0, about 0.06 at 0.25 and 0 at 0.5.
    lamp.style.opacity = String((0.5 + 0.5 * Math.cos(2 * Math.PI * heard.beatPhase)) ** 4)
    // The three likeliest styles, highest first. While the classifier has no probabilities the
    // list is empty and the line simply ends with the chosen style.
    const likely = Object.entries(classifier.inspect().probabilities ?? {})
      .toSorted(([, a], [, b]) => b - a)
      .slice(0, 3)
      .map(([name, share]) => `${name} ${share.toFixed(2)}`)
    words.textContent = [
      `${heard.bpm.toFixed(0)} в минуту`,
      `${heard.meter}/4 (${heard.meterConfidence.toFixed(2)})`,
      `ритм ${heard.regularity.toFixed(2)}`,
      DANCE_STYLE_LABELS[style],
      ...likely,
    ].join(' · ')
  }
}

/** Dancers on their stage, without music or with songs that are made up on the spot. */
export function DanceFloor({ moves }: { moves: readonly MoveName[] }) {
  // `||` covers a missing, zero or unreadable number alike: all of them give 3.
  const [count, setCount] = useState(Number(query.get('dancers')) || 3)
  const [style, setStyle] = useState<DanceStyle | undefined>((query.get('style') as DanceStyle | null) ?? undefined)
  const [move, setMove] = useState<MoveName>()
  const [duet, setDuet] = useState(false)
  const [song, setSong] = useState<Kind>()
  const [bpm, setBpm] = useState(125)
  const place = useRef<HTMLDivElement>(null)
  const panel = useRef<HTMLParagraphElement>(null)
  useEffect(() => {
    const music = song && play(song, bpm)
    // Without a song the reader is told that there is no source.
    const ear = createDanceReader(() => (music ? { source: music.node } : null))
    const probe = new URLSearchParams(location.search).has('unprobed') ? undefined : createProbe(panel.current!)
    const reader: DanceReader = {
      ...ear,
      // The probe is fed from the dance's own reads, so both judge the same frame and the ear is
      // not read a second time. The frame is returned as it came.
      read(queue) {
        const frame = ear.read(queue)
        probe?.(frame)
        return frame
      },
    }
    const wishes = { names: NAMES.slice(0, count), intensity: 1, queue: true }
    const dance = startDance(
      place.current!,
      () => wishes,
      () => {},
      { running: !song, style, move, duet },
      reader,
    )
    // The dance ends before the music, so that its loop is no longer reading when the audio
    // context closes.
    return () => {
      dance.end()
      music?.stop()
    }
  }, [count, style, move, duet, song, bpm])
  return (
    <>
      <div ref={place} className="book-floor">
        <p ref={panel} hidden={!song}>
          <i />
          <span />
        </p>
      </div>
      <div className="book-line">
        {DANCE_STYLES.map((id) => (
          <Chip key={id} selected={id === style} onClick={() => setStyle(id === style ? undefined : id)}>
            {DANCE_STYLE_LABELS[id]}
          </Chip>
        ))}
        <Chip selected={duet} onClick={() => setDuet(!duet)}>
          Дуэт
        </Chip>
      </div>
      <div className="book-line">
        {KINDS.map((id) => (
          <Chip key={id} selected={id === song} onClick={() => setSong(id === song ? undefined : id)}>
            ♪ {id}
          </Chip>
        ))}
      </div>
      <div className="book-grid">
        <Slider label="Танцоров" min={1} max={10} value={count} onChange={setCount} />
        <Slider label="Ударов в минуту" min={60} max={190} value={bpm} onChange={setBpm} />
        <Select
          label="Движение"
          value={move ?? ''}
          onChange={({ target }) => setMove((target.value || undefined) as MoveName | undefined)}
        >
          <option value="">Все по очереди</option>
          {moves.map((name) => (
            <option key={name}>{name}</option>
          ))}
        </Select>
      </div>
    </>
  )
}
