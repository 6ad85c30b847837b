export const wait = (ms: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms))

/** A file of the program may hang for minutes after its connection died. Whoever waits for it then gets a way on. */
export const LOADING_PATIENCE_MS = 20_000
