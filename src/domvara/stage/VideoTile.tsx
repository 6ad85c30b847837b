import { type RefObject, useImperativeHandle, useLayoutEffect, useRef } from 'react'

interface VideoTileProps {
  video: RefObject<HTMLVideoElement | null>
  stream: MediaStream
  mirrored: boolean
  muted: boolean
  label: string
}

export function VideoTile({ video, stream, mirrored, muted, label }: VideoTileProps) {
  const element = useRef<HTMLVideoElement>(null)
  useImperativeHandle(video, () => element.current!, [])
  useLayoutEffect(() => {
    const shown = element.current!
    shown.srcObject = stream
    return () => {
      shown.srcObject = null // or the browser draws it on, unseen
    }
  }, [stream])
  return (
    <video
      ref={element}
      className={mirrored ? 'household-mirrored' : undefined}
      autoPlay
      playsInline
      muted={muted}
      aria-label={label}
    />
  )
}
