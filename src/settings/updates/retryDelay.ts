const MINUTES = [1, 2, 5, 10, 30]

/** How long to wait before asking for an update again, in ms. A random part keeps the devices of a space apart. */
export function apkRetryDelay(attempt = 0): number {
  const base = (MINUTES[Math.max(0, attempt)] ?? MINUTES.at(-1)!) * 60_000
  return Math.round(base * (1 + Math.random() * 0.2))
}
