/** The window events through which parts that don't call each other talk. Each belongs to the part that announces it. */
interface AppEvents {
  /** A screen of the main window is to be shown, by its id. */
  'tremzor-open-screen': string
  'tremzor-open-rooms': void
  /** Leaves the cabins for the chats; other screens stay. */
  'tremzor-hide-rooms': void
  /** The cabins show the cabin that the user is in. */
  'tremzor-open-cabin': void
  'tremzor-close-cabin-chat': void
  'tremzor-toggle-rail': void
  'tremzor-toggle-chats': void
  /** The Android shell: the user pressed the notification of that chat. */
  'tremzor-open-chat': string
  /** The Android shell: the user answered a call on the phone's own screen. */
  'tremzor-call-intent': string
  'tremzor-call-decline': void
  /** The user confirmed further members of a room for encryption. */
  'tremzor-room-recipients': { account: string; room: string; recipients: string[] }
  'tremzor-omemo-device-verified': { account: string; peer: string }
  /** The user refused devices of a friend, or of his own. */
  'tremzor-omemo-device-refused': void
  /** The user confirmed another device of his own. */
  'tremzor-own-device-verified': void
  'tremzor-omemo-device-list-changed': { account: string; peer: string }
  /** The user chose how the messages of a chat are encrypted. */
  'tremzor:signal-chat-mode': void
  /** The assistant opens a chat, perhaps with a text for it. The main screen answers in the request. */
  'tremzor-tre-open-chat': { jid: string; owner: string } | AssistantDraftRequest
  /** A text that the user dictated into a note. */
  'tremzor-tre-note-dictated': string
  /** What binds the account to Telegram changed: whoever needs it reads it anew. */
  'tremzor-passport-context': void
  /** What the bots know of the user is another by now. */
  'tremzor-passport-snapshot': void
  /** The composer of that chat takes the text, or answers that it is busy. */
  'tremzor-tre-insert-draft': AssistantDraftRequest
}

/** A text that the assistant puts into a chat's composer. Whoever handles the request writes the outcome into it. */
export interface AssistantDraftRequest {
  jid: string
  /** The JID of the account that asked. */
  owner: string
  text: string
  outcome: 'unhandled' | 'busy' | 'accepted'
}

const bus: EventTarget = typeof window === 'undefined' ? new EventTarget() : window

export function announce<K extends keyof AppEvents>(
  name: K,
  ...[detail]: AppEvents[K] extends void ? [] : [AppEvents[K]]
): void {
  bus.dispatchEvent(new CustomEvent(name, { detail }))
}

/** The answer ends the subscription. */
export function onAnnounced<K extends keyof AppEvents>(name: K, listener: (detail: AppEvents[K]) => void): () => void {
  const handle = (event: Event) => listener((event as CustomEvent<AppEvents[K]>).detail)
  bus.addEventListener(name, handle)
  return () => bus.removeEventListener(name, handle)
}
