/** Own microphone and the peer's voice together. Answers what went wrong, for the user. */
export const setLinkVoice = (_on: boolean): Promise<string | null> => Promise.resolve('Канал ещё не открыт')
