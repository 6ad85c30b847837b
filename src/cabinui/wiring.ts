/** Plugs the cabins' screens into the rest. */
export function wireCabinScreens(): void {}
