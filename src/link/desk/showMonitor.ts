/** Host: shows a monitor to the other side. Answers what went wrong, for the user. */
export const shareLinkMonitor = (_id: string): Promise<string | null> => Promise.resolve('Канал ещё не открыт')

/** Viewer: asks for another monitor. */
export function requestDeskMonitor(_id: string): void {}
