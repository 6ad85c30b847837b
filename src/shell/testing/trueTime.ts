/** How far the clock of the device is ahead whose program is at work. */
export const clock = { ahead: () => 0 }

/** The test's time, whatever that device's clock says. */
export const trueNow = (): number => Date.now() - clock.ahead()
