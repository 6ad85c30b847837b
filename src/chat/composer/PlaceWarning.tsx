import { useEffect, useState } from 'react'
import { mayTellPlace } from '@/media/transport/withoutCameraNotes'

/** Says before it leaves that a film may tell where it was made: not every kind can be read. */
export function PlaceWarning({ file, name }: { file: Blob; name: string }) {
  const [tells, setTells] = useState<Blob>()
  useEffect(() => {
    let isThere = true
    mayTellPlace(file).then(
      (yes) => isThere && yes && setTells(file),
      () => {}, // whoever sends a file that can't be read learns it then
    )
    return () => void (isThere = false)
  }, [file])
  return (
    tells === file && (
      <p className="ui-hint">{`«${name}» может хранить место съёмки: из такого файла его не убрать.`}</p>
    )
  )
}
