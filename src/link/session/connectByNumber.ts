/** Enters a computer by its number and password. `win`: the session shows its window. Null, or what is wrong. */
export const connectByNumber = (_number: string, _password: string, _win: boolean): string | null => 'Нет сети'
