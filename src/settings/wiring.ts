/** Plugs the settings into the rest. */
export function wireSettings(): void {}
