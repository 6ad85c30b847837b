/** Asks the contact's computer for a session; without a number the paired one. Null when it began, or what is wrong. */
export const connectToContact = (_contact: string, _number: string): string | null => 'Нет сети'

/** The same by a grant, so that nobody has to be there. */
export const connectTrusted = (_contact: string, _number: string): string | null => 'Нет сети'
