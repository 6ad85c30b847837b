/** As a `ref`: the panel is small, and what appears in it may lie beyond its edge. */
export function bringIntoView(element: HTMLElement | null): void {
  element?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
}
