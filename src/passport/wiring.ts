/** Plugs the passport into the rest. */
export function wirePassport(): void {}
