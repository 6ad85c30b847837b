/** Plugs the open cabin and its music into the rest. */
export function wireMusic(): void {}
