import { useEffect, useState } from 'react'
import type { OutboxFile } from '@/media/outbox/fileOutbox'
import { mayTellPlace } from '@/media/transport/withoutCameraNotes'

function FilmWarning({ file, name }: Pick<OutboxFile, 'file' | 'name'>) {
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

type LeavingFile = Pick<OutboxFile, 'file' | 'name' | 'mime' | 'asPicked' | 'spoken'>

/** Says before they leave that photos and films may tell where they were made. */
export function PlaceWarning({ files }: { files: readonly LeavingFile[] }) {
  const isKept = files.some(({ asPicked, mime }) => asPicked && /^(image|video)\//.test(mime))
  return (
    <>
      {isKept && <p className="ui-hint">Без сжатия может остаться место съёмки.</p>}
      {files.map(
        ({ file, name, asPicked, spoken }, index) =>
          !asPicked && !spoken && <FilmWarning key={index} file={file} name={name} />,
      )}
    </>
  )
}
