/** Tells the paired contacts what this device is; at most every 5 s unless forced. */
export const announceLinkCard = (_force: boolean): Promise<void> => Promise.resolve()
