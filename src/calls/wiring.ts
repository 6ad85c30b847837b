/** Plugs calls into the rest. */
export function wireCalls(): void {}
