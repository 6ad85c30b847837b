/** The user lets the waiting contact in, at once with mouse and keyboard when `control`. Null, or what is wrong. */
export function acceptLinkRequest(_options: { control: boolean }): string | null {
  return 'Некого принимать'
}
