/** Any colour that no browser answers by itself, in red, green and blue. */
const KNOWN = [60, 122, 184]
/** Some browsers change the last bit here and there, which nobody sees. */
const UNSEEN = 2

/**
 * Whether a canvas gives back what was drawn on it. Browsers that hide who visits a page may answer with noise until
 * the user allows more, so ask each time.
 */
export function canReadCanvas(): boolean {
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = 1
  const pen = canvas.getContext('2d', { willReadFrequently: true })
  if (!pen) return false
  pen.fillStyle = `rgb(${KNOWN.join()})`
  pen.fillRect(0, 0, 1, 1)
  const { data } = pen.getImageData(0, 0, 1, 1)
  return KNOWN.every((value, i) => Math.abs(data[i]! - value) <= UNSEEN)
}
