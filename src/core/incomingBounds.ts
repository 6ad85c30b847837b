/** How much of what others send the program takes. Whatever lies above can only be meant to hurt. */

/** The longest id of a message, as long as an edit may name. */
export const MAX_ID_LENGTH = 512
/** Of a person's device list, one's own too. */
export const MAX_PEER_DEVICES = 256
/** Of one person on one message: each takes a place below it. */
export const MAX_REACTIONS = 20
/** The longest emoji, a family with its tones of skin, has half as many. */
export const MAX_REACTION_LENGTH = 64
/** Of a room. It stands in the list of chats, in titles and in notices. */
export const MAX_SUBJECT_LENGTH = 1000
/** Longer ones are no addresses that a server would take. */
export const MAX_LINK_LENGTH = 8000
/** Width times height of a picture: drawn, each pixel takes four bytes. */
export const MAX_PICTURE_PIXELS = 100_000_000

/** No script puts more marks on one letter, and to draw them takes a time that grows with the square of their number. */
export const withoutMarkPiles = (text: string): string =>
  text.replace(/([\p{M}\u{200c}\u{200d}]{20})[\p{M}\u{200c}\u{200d}]+/gu, '$1')

/** A room lets in a nick of a thousand letters, and it stands above each text. Its owner is addressed by all of it. */
export const shownNick = (nick: string): string => withoutMarkPiles(nick).replace(/^([^]{60})[^]+/u, '$1…')
