/** Plugs remote desktop into the rest. */
export function wireLink(): void {}
