/** The time that the shared music goes by, in ms. Unlike the wall clock it never jumps while the page lives. */
export const musicNow = (): number => performance.timeOrigin + performance.now()
