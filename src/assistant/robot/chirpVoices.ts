import type { AssistantSettings } from '@/core/settings/assistantSettings'

export interface ChirpVoice {
  /** In Hz. */
  root: number
  /** In seconds. */
  duration: number
  /** Where in the tone it has which share of the root. */
  pitch: readonly (readonly [position: number, ratio: number])[]
  /** How fast and how far it trembles, in Hz and cents. */
  vibrato: number
  depth: number
  /** From 0 to 1. */
  brightness: number
  /** How often a second it swells; 0 for never. */
  pulse: number
}

export const chirpVoices: Record<AssistantSettings['voice'], ChirpVoice> = {
  soft: {
    root: 545,
    duration: 1.03,
    pitch: [
      [0, 1.22],
      [0.12, 0.94],
      [0.38, 1.04],
      [0.75, 0.9],
      [1, 0.76],
    ],
    vibrato: 5.1,
    depth: 9,
    brightness: 0.28,
    pulse: 0,
  },
  crystal: {
    root: 780,
    duration: 0.89,
    pitch: [
      [0, 0.9],
      [0.1, 1.24],
      [0.29, 1.05],
      [0.8, 0.91],
      [1, 0.81],
    ],
    vibrato: 6.6,
    depth: 6,
    brightness: 0.72,
    pulse: 0,
  },
  cosmic: {
    root: 385,
    duration: 1.3,
    pitch: [
      [0, 0.76],
      [0.2, 1.03],
      [0.48, 0.94],
      [0.8, 0.84],
      [1, 0.66],
    ],
    vibrato: 3.6,
    depth: 17,
    brightness: 0.18,
    pulse: 0,
  },
  curious: {
    root: 610,
    duration: 1.08,
    pitch: [
      [0, 1.15],
      [0.12, 0.92],
      [0.5, 0.84],
      [0.83, 1.17],
      [1, 1.42],
    ],
    vibrato: 5.7,
    depth: 10,
    brightness: 0.4,
    pulse: 0,
  },
  bubble: {
    root: 620,
    duration: 1.07,
    pitch: [
      [0, 1.17],
      [0.16, 0.82],
      [0.32, 1.11],
      [0.48, 0.88],
      [0.66, 1.05],
      [1, 0.72],
    ],
    vibrato: 9,
    depth: 23,
    brightness: 0.38,
    pulse: 7.2,
  },
}
