/*
 * Writes out the program's sounds as lists of notes for the synthesizer. Short helpers turn note
 * names into pitches and start times and give all notes of a phrase the same sound; the scores
 * join such phrases, which may overlap. The table is typed by the sound files' names, so a file
 * without a score, or a score without a file, fails the type check.
 */
import type { SoundFile } from '../../src/core/notify/soundTables.ts'
import { TIMBRES, type Note, type Score } from './synth.ts'

const { sine, beep, glass, pad } = TIMBRES

/**
 * The index is the number of semitones above C, so the order counts. Flats aren't known: "Bb4"
 * would get index -1 and sound as B3.
 */
const NAMES = ['C', 'C#', 'D', 'D#', 'E', 'F', 'F#', 'G', 'G#', 'A', 'A#', 'B']

/** The pitch of a note named like "F#4". */
function hertz(name: string): number {
  // The octave is a single digit, the last sign of the name.
  const octave = Number(name.at(-1))
  // A4, index 9, is 440 Hz, and each semitone is a twelfth of an octave: F#4 gives 440 * 2 ** (-3
  // / 12), about 370.
  return 440 * 2 ** ((NAMES.indexOf(name.slice(0, -1)) - 9) / 12 + octave - 4)
}

/** The named notes one after another; a dot is a rest. */
function line(names: string, start: number, step: number, sound: Omit<Note, 'at' | 'pitch'>): Note[] {
  // A rest is dropped only after it was counted, so it still takes a step: "E6 . A6" with step
  // 0.055 puts A6 at 0.11. Exactly one space parts the names; a second would make an empty name
  // with the pitch NaN.
  return names
    .split(' ')
    .flatMap((name, i) => (name === '.' ? [] : [{ ...sound, at: start + i * step, pitch: hertz(name) }]))
}

/**
 * With a step of 0 all the notes start together.
 */
const chord = (names: string, at: number, sound: Omit<Note, 'at' | 'pitch'>) => line(names, at, 0, sound)

/**
 * Shared sounds, spread into the scores below. What follows the spread wins: a chord with strings
 * and gain 0.3 keeps the pad and its fading of 0.7.
 */
const bell = { timbre: glass, gain: 0.5, attack: 0.004, fading: 0.28 }
const blip = { timbre: beep, gain: 0.5, attack: 0.006, fading: 0.035 }
const strings = { timbre: pad, gain: 0.16, attack: 0.5, fading: 0.7 }

/** Every sound file of the program. Ringtones are played in a loop, so they end with a pause. */
export const SCORES: Record<SoundFile, Score> = {
  'sounds/msg-sonar.mp3': {
    length: 1.7,
    peak: 0.7,
    space: 0.3,
    notes: [
      { at: 0, pitch: hertz('B5'), to: hertz('A#5'), timbre: sine, gain: 1, attack: 0.008, fading: 0.2 },
      { at: 0.34, pitch: hertz('B5'), to: hertz('A#5'), timbre: sine, gain: 0.28, attack: 0.02, fading: 0.2 },
    ],
  },
  'sounds/msg-tremzor-beep.mp3': {
    length: 0.7,
    peak: 0.65,
    space: 0.18,
    notes: line('E6 . A6', 0, 0.055, blip),
  },
  'sounds/msg-chime.mp3': {
    length: 1.9,
    peak: 0.7,
    space: 0.35,
    notes: line('E5 B5 E6 G#6', 0, 0.085, bell),
  },
  'sounds/msg-blip.mp3': {
    length: 0.6,
    peak: 0.65,
    space: 0.22,
    notes: [
      { at: 0, pitch: hertz('G4'), to: hertz('G5'), timbre: sine, gain: 1, attack: 0.015, fading: 0.05 },
      { at: 0.1, pitch: hertz('D5'), to: hertz('D6'), timbre: sine, gain: 0.6, attack: 0.015, fading: 0.05 },
    ],
  },
  'sounds/call-beacon.mp3': {
    length: 4,
    peak: 0.8,
    space: 0.45,
    notes: [
      ...chord('D3 A3', 0, { ...strings, gain: 0.3, attack: 0.25 }),
      ...line('A5 . D6 . A5', 0.1, 0.2, { ...bell, fading: 0.35 }),
      ...chord('C3 G3', 1.6, { ...strings, gain: 0.3, attack: 0.25 }),
      ...line('G5 . C6 . G5', 1.7, 0.2, { ...bell, fading: 0.35 }),
    ],
  },
  'sounds/call-telemetry.mp3': {
    length: 3.6,
    peak: 0.75,
    space: 0.2,
    notes: [
      ...line('E6 E6 . B6 . G6 E6 . A6', 0, 0.095, blip),
      ...line('E6 E6 . B6 . G6 A6 . E6', 1.14, 0.095, blip),
      ...chord('E4 B4', 0, { ...strings, gain: 0.12, attack: 0.15, fading: 0.9 }),
    ],
  },
  'sounds/call-arpeggio.mp3': {
    length: 4.4,
    peak: 0.8,
    space: 0.35,
    notes: [
      ...line('A4 C5 E5 G5 B5 G5 E5 C5', 0, 0.16, { ...bell, fading: 0.3 }),
      ...line('F4 A4 C5 E5 G5 E5 C5 A4', 1.28, 0.16, { ...bell, fading: 0.3 }),
      ...line('E5 A5', 2.56, 0.16, { ...bell, fading: 0.5 }),
      ...chord('A3 E4', 0, strings),
      ...chord('F3 C4', 1.28, strings),
    ],
  },
  'sounds/call-hangup.mp3': {
    length: 0.9,
    peak: 0.6,
    space: 0.2,
    notes: line('A5 E5 A4', 0, 0.12, { ...blip, fading: 0.07 }),
  },
  'sounds/boot-tremzor.mp3': {
    length: 3.6,
    peak: 0.6,
    space: 0.5,
    notes: [
      { at: 0, pitch: hertz('D2'), to: hertz('A2'), timbre: pad, gain: 0.16, attack: 0.7, fading: 0.5 },
      ...chord('D3 A3 D4 F#4', 0.15, { ...strings, attack: 0.8, fading: 0.8 }),
      ...line('D5 A5 D6 F#6 A6', 0.75, 0.11, { ...bell, gain: 0.3, fading: 0.45 }),
    ],
  },
}
