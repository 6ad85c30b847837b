/** Plugs the household rooms into the rest. */
export function wireDomvara(): void {}
