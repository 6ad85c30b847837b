/** A longer text is cut when it is stored as a draft. */
export const MAX_DRAFT_CHARS = 20_000
/** The oldest drafts give way. */
export const MAX_CHAT_DRAFTS = 200

/** Whether a text that nobody typed may become a draft: it is refused rather than cut. */
export const fitsAsDraft = (text: string): boolean => text.trim() !== '' && text.length <= MAX_DRAFT_CHARS
