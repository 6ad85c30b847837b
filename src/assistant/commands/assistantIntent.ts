import type { ScreenId, SettingsSectionId } from '@/core/screens'

export type AssistantDestination = { kind: 'screen'; screen: ScreenId } | { kind: 'map' } | { kind: 'favorites' }

/** Commands that say everything by themselves. */
export type PlainIntentKind =
  | 'focus-status'
  | 'focus-cancel'
  | 'focus-snooze'
  | 'connection'
  | 'time'
  | 'date'
  | 'guide'

/** What a command asks for. Texts that it doesn't give are empty. */
export type AssistantIntent =
  | { kind: 'timer-list' }
  | { kind: 'timer-start'; seconds: number; name: string }
  | { kind: 'timer-pause' | 'timer-resume' | 'timer-cancel' | 'timer-status'; name: string }
  | { kind: 'focus'; minutes: number }
  | { kind: PlainIntentKind }
  | { kind: 'memory'; text: string; showList: boolean }
  | { kind: 'draft-task'; note: string; contact: string }
  | { kind: 'note-create'; title: string; body: string }
  | { kind: 'settings'; title: string; target: { kind: 'settings'; section: SettingsSectionId } }
  | { kind: 'navigate'; title: string; destination: AssistantDestination }
  | { kind: 'note' | 'cabin'; query: string }
  | { kind: 'chat'; query: string; groups: boolean }
  /** A command whose argument is wrong; the text tells the user what to mend. */
  | { kind: 'invalid'; text: string }

/** What a button of an answer does, and what a phrase of the user's own may stand for. */
export type AssistantAction =
  | { kind: 'settings'; section: SettingsSectionId }
  | { kind: 'navigate'; destination: AssistantDestination }
  | { kind: 'focus'; minutes: number }
  /** The id of a note, or the bare JID of a cabin or a contact. */
  | { kind: 'note' | 'cabin' | 'chat'; id: string }
