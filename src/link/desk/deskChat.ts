/** Answers what went wrong, for the user. */
export const sendDeskChat = (_text: string): string | null => 'Канал ещё не открыт'
