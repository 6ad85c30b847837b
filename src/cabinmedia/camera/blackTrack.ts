let black: MediaStreamTrack | null = null

/** What the others get while the camera is off: a place for its picture, so that nothing has to be agreed on anew. */
export function blackVideoTrack(): MediaStreamTrack | null {
  if (black?.readyState === 'live') return black
  try {
    const canvas = Object.assign(document.createElement('canvas'), { width: 16, height: 16 })
    const picture = canvas.getContext('2d')
    if (!picture) return null
    picture.fillStyle = 'black'
    picture.fillRect(0, 0, 16, 16)
    black = canvas.captureStream(5).getVideoTracks()[0] ?? null
  } catch {
    black = null
  }
  return black
}

export function stopBlackVideoTrack(): void {
  black?.stop()
  black = null
}
