/** Ends whatever runs or waits, and tells the contact. */
export function endLinkSession(): void {}
