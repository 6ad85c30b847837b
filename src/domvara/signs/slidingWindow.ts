/** The stamps with this one, or null when there were enough of them lately. */
export function slidingWindowAdmit(
  stamps: readonly number[],
  now: number,
  windowMs: number,
  most: number,
): number[] | null {
  const recent = stamps.filter((stamp) => stamp <= now && now - stamp < windowMs)
  return recent.length >= most ? null : [...recent, now]
}
