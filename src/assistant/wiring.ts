/** Plugs the assistant into the rest. */
export function wireAssistant(): void {}
