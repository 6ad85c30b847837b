import table from './toneWords.json' with { type: 'json' }

const { tones } = table
const words: Record<string, number[]> = table.words

const WORD_S = 0.3
const GAP_S = 0.1
/** How often a second a tone wanders up and down, and by which share. */
const WARBLE_HZ = 6
const WARBLE = 0.035

/** Says words in the language that the tests' speech model understands. */
export function speak(text: string, volume = 0.3, rate = 16_000): Float32Array<ArrayBuffer> {
  const spoken = text.split(' ').map((word) => {
    const pair = words[word]
    if (!pair) throw new Error(`the model doesn't know "${word}"`)
    return pair.map((tone) => tones[tone]!)
  })
  const step = Math.round((WORD_S + GAP_S) * rate)
  const samples = new Float32Array(step * spoken.length)
  for (const [place, pair] of spoken.entries())
    for (let at = 0; at < WORD_S * rate; at++) {
      const time = at / rate
      // They warble, or a browser takes them for a hum and removes them.
      const wandering = time + (WARBLE * Math.sin(2 * Math.PI * WARBLE_HZ * time)) / (2 * Math.PI * WARBLE_HZ)
      const swell = Math.sin((Math.PI * time) / WORD_S) ** 0.5
      const sound = pair.reduce((sum, hertz) => sum + Math.sin(2 * Math.PI * hertz * wandering), 0)
      samples[place * step + at] = (volume * swell * sound) / 2
    }
  return samples
}
