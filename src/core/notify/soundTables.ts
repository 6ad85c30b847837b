/** The sounds to choose from, in the order of the settings. The first one stands in for an unknown id. */

export const MESSAGE_SOUNDS = [
  { id: 'msg-sonar', label: 'Космический сонар', file: 'sounds/msg-sonar.mp3' },
  { id: 'msg-tremzor-beep', label: 'Тремзор (бип)', file: 'sounds/msg-tremzor-beep.mp3' },
  { id: 'msg-chime', label: 'Звёздный перезвон', file: 'sounds/msg-chime.mp3' },
  { id: 'msg-blip', label: 'Мягкий sci-fi блип', file: 'sounds/msg-blip.mp3' },
] as const

export const CALL_SOUNDS = [
  { id: 'call-beacon', label: 'Маяк глубокого космоса', file: 'sounds/call-beacon.mp3' },
  { id: 'call-telemetry', label: 'Телеметрия тремзора', file: 'sounds/call-telemetry.mp3' },
  { id: 'call-arpeggio', label: 'Космическое арпеджио', file: 'sounds/call-arpeggio.mp3' },
] as const

export const BOOT_SOUND_FILE = 'sounds/boot-tremzor.mp3'
export const HANGUP_SOUND_FILE = 'sounds/call-hangup.mp3'

/** A file of the built program, made by tools/sounds. */
export type SoundFile =
  | (typeof MESSAGE_SOUNDS)[number]['file']
  | (typeof CALL_SOUNDS)[number]['file']
  | typeof BOOT_SOUND_FILE
  | typeof HANGUP_SOUND_FILE
