/** Asks again as before, once a session was lost for good. Null, or what is wrong. */
export function retryLinkRequest(): string | null {
  return 'Повторять нечего'
}
