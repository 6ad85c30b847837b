import { useLayoutEffect, useRef } from 'react'

interface LiveVideoProps {
  stream: MediaStream | undefined
  /** Whatever else brings it to play again, as the same stream that was told once more. */
  told?: object | null
  className: string
  /** Takes the element, and nothing when it goes; always the same function. */
  bind?: (video: HTMLVideoElement | null) => void
}

/** The element is made by hand: it may move to a window of its own, where React would not find it. */
export function LiveVideo({ stream, told, className, bind }: LiveVideoProps) {
  const host = useRef<HTMLDivElement>(null)
  const video = useRef<HTMLVideoElement>(null)
  useLayoutEffect(() => {
    const element = document.createElement('video')
    element.autoplay = element.muted = element.playsInline = true
    video.current = element
    host.current?.append(element)
    bind?.(element)
    return () => {
      bind?.(null)
      element.remove()
      element.srcObject = null // or the browser draws it on, unseen, for as long as the stream lives
    }
  }, [bind])
  useLayoutEffect(() => {
    if (!video.current || !stream) return
    if (video.current.srcObject !== stream) video.current.srcObject = stream
    void video.current.play().catch(() => {})
  }, [stream, told])
  return <div ref={host} className={className} />
}
