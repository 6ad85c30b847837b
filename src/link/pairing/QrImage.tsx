import { useEffect, useState } from 'react'
import { qrPicture } from '@/look/canvas/qrPicture'
import { bringIntoView } from '@/look/controls/bringIntoView'

const OPTIONS = { width: 440, margin: 4, errorCorrectionLevel: 'M' } as const

/** Nothing until it is drawn, and nothing when that fails: the code stands beside it as a text. */
export function LinkQrImage({ code }: { code: string }) {
  const [image, setImage] = useState<{ code: string; address: string }>()
  useEffect(() => {
    let wanted = true
    const draw = async () => {
      const address = await qrPicture(code, OPTIONS)
      if (wanted) setImage({ code, address })
    }
    draw().catch(() => {})
    return () => void (wanted = false)
  }, [code])
  return image?.code === code ? (
    <img
      ref={bringIntoView}
      className="link-qr"
      src={image.address}
      width={220}
      height={220}
      alt="QR-код связи устройств"
    />
  ) : null
}
