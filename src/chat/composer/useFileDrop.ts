import { type DragEvent, useRef, useState } from 'react'
import { filesFromDataTransfer } from '@/chat/composer/pickedFiles'

/** Lets files be dropped on an element, which keeps them from the drop zone around it. */
export function useFileDrop(onFiles: (files: File[]) => void) {
  const depth = useRef(0) // entering a child comes before leaving its parent
  const [over, setOver] = useState(false)

  function handle(change: number | null, act?: (data: DataTransfer) => void) {
    return (event: DragEvent) => {
      if (!event.dataTransfer.types.includes('Files')) return // a dragged text goes into the field by itself
      event.preventDefault()
      event.stopPropagation()
      depth.current = change === null ? 0 : Math.max(0, depth.current + change)
      setOver(depth.current > 0)
      act?.(event.dataTransfer)
    }
  }

  return {
    over,
    handlers: {
      onDragEnter: handle(1),
      onDragLeave: handle(-1),
      onDragOver: handle(0, (data) => {
        data.dropEffect = 'copy'
      }),
      onDrop: handle(null, (data) => onFiles(filesFromDataTransfer(data))),
    },
  }
}
