import {
  HOP,
  RECOGNITION_FINGERPRINT_VERSION,
  RECOGNITION_SAMPLE_RATE,
  type RecognitionFingerprint,
} from '@/music/recognition/fingerprint'

export interface RecognitionMatch {
  /** Of the track. */
  id: string
  /** Where in the track the sample begins. */
  offsetSeconds: number
  /** 0 to 1. */
  confidence: number
}

const MOST_HASHES = 93_024
const FEWEST_HASHES = 80
/** A hash that stands everywhere tells nothing. */
const COMMON_IN_SAMPLE = 30
const COMMON_IN_TRACK = 60
const EARLIEST_OFFSET = -2
const LOWEST_SCORE = 42
const LOWEST_SHARE = 0.11
const AHEAD_OF_OTHERS = 1.33

/** A run of equal hashes: from, to, in places of `values`. */
function* runsOf({ values }: RecognitionFingerprint): Generator<[number, number]> {
  for (let from = 0; from < values.length;) {
    let to = from + 2
    while (to < values.length && values[to] === values[from]) to += 2
    yield [from, to]
    from = to
  }
}

/** The place of the first pair with this hash or a higher one. */
function firstPlace(values: readonly number[], hash: number): number {
  let [low, high] = [0, values.length / 2]
  while (low < high) {
    const middle = (low + high) >> 1
    if (values[middle * 2]! < hash) low = middle + 1
    else high = middle
  }
  return low * 2
}

/** How well a sample fits into a track, and at which frame. */
function bestOffset(sample: RecognitionFingerprint, track: RecognitionFingerprint): { score: number; offset: number } {
  const votes = new Map<number, number>()
  for (const [from, to] of runsOf(sample)) {
    if ((to - from) / 2 >= COMMON_IN_SAMPLE) continue
    const start = firstPlace(track.values, sample.values[from]!)
    let end = start
    while (track.values[end] === sample.values[from] && end - start <= COMMON_IN_TRACK * 2) end += 2
    if ((end - start) / 2 > COMMON_IN_TRACK) continue
    for (let mine = from + 1; mine < to; mine += 2)
      for (let theirs = start + 1; theirs < end; theirs += 2) {
        const offset = track.values[theirs]! - sample.values[mine]!
        if (offset >= EARLIEST_OFFSET) votes.set(offset, (votes.get(offset) ?? 0) + 1)
      }
  }
  let best = { score: 0, offset: 0 }
  for (const [offset, own] of votes) {
    const score = own + ((votes.get(offset - 1) ?? 0) + (votes.get(offset + 1) ?? 0)) / 2
    if (score > best.score) best = { score, offset }
  }
  return best
}

const isSame = (a: RecognitionFingerprint, b: RecognitionFingerprint) =>
  a.values.length === b.values.length &&
  a.durationSeconds === b.durationSeconds &&
  a.values.every((value, place) => value === b.values[place])

/** The songs that can be recognised. */
export class FingerprintIndex {
  readonly #tracks = new Map<string, RecognitionFingerprint>()

  /** Of two songs that sound the same, the later one stays. */
  set(id: string, fingerprint: RecognitionFingerprint): void {
    const { version, values } = fingerprint
    if (version !== RECOGNITION_FINGERPRINT_VERSION || values.length % 2 !== 0 || values.length > MOST_HASHES * 2)
      return
    const twin = [...this.#tracks].find(([other, known]) => other !== id && isSame(known, fingerprint))
    if (twin) this.#tracks.delete(twin[0])
    this.#tracks.set(id, fingerprint)
  }

  delete(id: string): void {
    this.#tracks.delete(id)
  }

  match(sample: RecognitionFingerprint): RecognitionMatch | null {
    const hashes = sample.values.length / 2
    if (hashes < FEWEST_HASHES) return null
    let winner = { id: '', score: 0, offset: 0 }
    let others = 0
    for (const [id, track] of this.#tracks) {
      const found = bestOffset(sample, track)
      if (found.score > winner.score) {
        others = winner.score
        winner = { id, ...found }
      } else others = Math.max(others, found.score)
    }
    const { id, score, offset } = winner
    if (score < LOWEST_SCORE || score < LOWEST_SHARE * hashes || score < AHEAD_OF_OTHERS * others) return null
    return {
      id,
      offsetSeconds: Math.max(0, (offset * HOP) / RECOGNITION_SAMPLE_RATE),
      confidence: Math.min(1, score / hashes),
    }
  }
}
