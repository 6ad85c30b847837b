/** Plugs the call screens into the rest. */
export function wireCallScreens(): void {}
