/** As a `ref`: what appears in a small panel, or at the end of a page, may lie beyond its edge. */
export function bringIntoView(element: HTMLElement | null): void {
  element?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
}
