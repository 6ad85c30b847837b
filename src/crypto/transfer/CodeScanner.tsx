import type jsQR from 'jsqr'
import { useEffect, useEffectEvent, useRef } from 'react'
import { userErrorText } from '@/core/errorText'
import { hostMedia, type MediaCapture } from '@/core/host/hostMedia'
import { showMissingPart } from '@/core/notify/showFailure'
import { loadPart } from '@/core/partMissing'
import { canReadCanvas } from '@/look/canvas/canReadCanvas'

/** The text of a QR code in the video's current picture. */
function codeInFrame(video: HTMLVideoElement, canvas: OffscreenCanvas, readCode: typeof jsQR): string | undefined {
  const { videoWidth: width, videoHeight: height } = video
  if (video.readyState < video.HAVE_CURRENT_DATA || !width || !height) return undefined
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
  const context = canvas.getContext('2d', { willReadFrequently: true })!
  context.drawImage(video, 0, 0)
  return readCode(context.getImageData(0, 0, width, height).data, width, height)?.data || undefined
}

/** The camera's picture until it shows a QR code. The camera is on exactly as long as this is rendered. */
export function CodeScanner({
  onCode,
  onFailure,
}: {
  onCode: (text: string) => void
  onFailure: (text: string) => void
}) {
  const preview = useRef<HTMLVideoElement>(null)
  const found = useEffectEvent(onCode)
  const failed = useEffectEvent(onFailure)

  useEffect(() => {
    let closed = false
    let frame = 0
    let capture: MediaCapture | undefined
    const scan = async () => {
      if (!canReadCanvas()) throw new Error('браузер прячет картинки от страниц')
      const camera = await hostMedia.camera({ facingMode: 'environment' })
      if (!camera.ok) throw new Error(camera.message ?? 'нет доступа')
      if (closed) return camera.value.stop()
      capture = camera.value
      const video = preview.current!
      video.srcObject = capture.stream
      await video.play()
      const { default: readCode } = await loadPart(import('jsqr'))
      const canvas = new OffscreenCanvas(1, 1)
      const look = () => {
        if (closed) return
        const text = codeInFrame(video, canvas, readCode)
        if (text) found(text)
        else frame = requestAnimationFrame(look)
      }
      look()
    }
    scan().catch((error: unknown) => {
      showMissingPart(error)
      if (!closed) failed(userErrorText(error))
    })
    return () => {
      closed = true
      cancelAnimationFrame(frame)
      capture?.stop()
    }
  }, [])

  return <video ref={preview} className="transfer-camera" muted playsInline aria-label="Камера" />
}
