/** Host: lets the other side use mouse and keyboard, or not. Answers what went wrong, for the user. */
export const setLinkControl = (_on: boolean): Promise<string | null> => Promise.resolve('Канал ещё не открыт')
