/** Plugs the notes into the rest. */
export function wireNotes(): void {}
