import { type RefObject, useEffect, useState } from 'react'
import { isRecording, onRecordingChange, onTalkBegins } from '@/core/recordings'
import { positiveOrZero } from '@/media/players/playbackFormats'

/** Beyond the end of any recording: seeking there makes the browser find out where the end is. */
const FAR_AWAY_S = 1e101

/** Two recordings at once are noise: the one that starts pauses this one. */
let speaking: HTMLMediaElement | undefined

/** What somebody told the user alone is for no one else's ears, and for no recording. */
onTalkBegins(() => speaking?.pause())
onRecordingChange(() => isRecording() && speaking?.pause())

/** It begins to play: from now on it alone is heard. */
export function noteSpeaking(element: HTMLMediaElement): void {
  if (speaking !== element) speaking?.pause()
  speaking = element
}

/** A refusal (not allowed yet, or nothing that can be played) leaves it paused, as it shows. */
export const play = (element: HTMLMediaElement): void => void element.play().catch(() => {})

/** Goes to a place in a recording whose metadata are there. One made in a browser first has to learn its length. */
export function cue(element: HTMLMediaElement, position: number, playing = false): void {
  const measuring = new AbortController()
  const arrive = () => {
    measuring.abort()
    element.currentTime = position // even if it is there: Firefox may not start before
    if (playing) play(element)
  }
  if (positiveOrZero(element.duration)) return arrive()
  for (const event of ['durationchange', 'timeupdate', 'play'])
    element.addEventListener(event, arrive, { signal: measuring.signal })
  element.currentTime = FAR_AWAY_S
}

/** Plays and pauses an element, at this speed and volume. */
export function usePlayback(mediaRef: RefObject<HTMLMediaElement | null>, speed: number, volume: number) {
  const [playing, setPlaying] = useState(false)

  useEffect(() => {
    const element = mediaRef.current
    if (!element) return
    const listening = new AbortController()
    const { signal } = listening
    const started = () => {
      noteSpeaking(element)
      setPlaying(true)
    }
    element.addEventListener('play', started, { signal })
    element.addEventListener('pause', () => setPlaying(false), { signal })
    return () => {
      listening.abort()
      if (speaking === element) speaking = undefined
    }
  }, [mediaRef])

  useEffect(() => {
    const element = mediaRef.current
    if (!element) return
    element.preservesPitch = true
    element.playbackRate = speed
    element.volume = volume
  }, [mediaRef, speed, volume])

  function toggle() {
    const element = mediaRef.current
    if (element?.paused) play(element)
    else element?.pause()
  }
  return { playing, toggle }
}
