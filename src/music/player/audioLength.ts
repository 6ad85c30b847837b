/** A song is decoded whole, on each listener's device: a longer one would take more memory than a page gets. */
export const LONGEST_TRACK_MS = 30 * 60 * 1000

const ANSWER_MS = 10_000

/** How long the sound lasts, without decoding it; 0 when that can't be told. */
export async function audioLengthMs(file: Blob): Promise<number> {
  const player = new Audio()
  const address = URL.createObjectURL(file)
  try {
    return await new Promise<number>((resolve) => {
      const answer = () => {
        if (Number.isFinite(player.duration)) resolve(player.duration * 1000)
        else player.currentTime = 1e9 // some recordings tell their length only at their end
      }
      player.addEventListener('loadedmetadata', answer)
      player.addEventListener('durationchange', answer)
      player.addEventListener('error', () => resolve(0))
      setTimeout(() => resolve(0), ANSWER_MS)
      player.preload = 'metadata'
      player.src = address
    })
  } finally {
    player.removeAttribute('src')
    player.load()
    URL.revokeObjectURL(address)
  }
}
