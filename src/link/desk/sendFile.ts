/** Answers what went wrong, for the user, once the whole file has left. */
export const sendLinkFile = (_file: File): Promise<string | null> => Promise.resolve('Канал ещё не открыт')
