/** What XML can't hold. A server ends the stream over a single such character. */
const UNSENDABLE = /(?![\t\n\r])[\p{Cc}\p{Cs}\uFFFE\uFFFF]/gu

/** For everything a user typed that is sent unencrypted: names, subjects, bookmarks. */
export const wireText = (text: string): string => text.replace(UNSENDABLE, '')
