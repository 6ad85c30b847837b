/** A moving picture made here, in the proportions of a camera or of an old screen. */
export function madeUpPicture(words: string, width: number, height: number, hue: number): MediaStream {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const pen = canvas.getContext('2d')!
  const draw = () => {
    pen.fillStyle = `hsl(${hue} 40% 28%)`
    pen.fillRect(0, 0, width, height)
    pen.fillStyle = `hsl(${hue} 70% 80%)`
    pen.font = `600 ${height / 8}px sans-serif`
    pen.fillText(words, width / 12, height / 3)
    pen.fillRect(((Date.now() / 20) % width) - 20, height * 0.7, 40, 8)
  }
  draw()
  const stream = canvas.captureStream(10)
  const timer = setInterval(() => {
    if (stream.getTracks().every(({ readyState }) => readyState === 'ended')) clearInterval(timer)
    else draw()
  }, 100)
  return stream
}
