const ANSWER_MS = 8000

/** How long a sound is; 0 when nobody can tell in time, −1 when it is none. */
export function probeAudioDuration(url: string): Promise<number> {
  const audio = new Audio()
  audio.preload = 'metadata'
  return new Promise((resolve) => {
    const answer = (ms: number) => {
      clearTimeout(timer)
      audio.onloadedmetadata = audio.ondurationchange = audio.onerror = null
      audio.removeAttribute('src')
      audio.load()
      resolve(ms)
    }
    const timer = setTimeout(() => answer(0), ANSWER_MS)
    const read = () => {
      if (Number.isFinite(audio.duration)) answer(Math.round(audio.duration * 1000))
    }
    audio.onerror = () => answer(-1)
    audio.onloadedmetadata = () => {
      read()
      if (Number.isFinite(audio.duration)) return
      audio.ondurationchange = read
      audio.currentTime = Number.MAX_SAFE_INTEGER // a file that states no length is measured by going to its end
    }
    audio.src = url
  })
}
