import { type DragEvent, useRef, useState } from 'react'
import { useDeskState } from '@/link/desk/deskState'
import { DeskCard } from '@/link/view/DeskCard'
import { sendFiles } from '@/link/view/deskActions'
import { RemoteScreen } from '@/link/view/RemoteScreen'
import './sessionView.css'

/** What both forms of the view need for the side services of a session. */
export interface SideServices {
  draft: string
  onDraft: (draft: string) => void
  onPickFiles: () => void
}

const carriesFiles = (event: DragEvent) => event.dataTransfer.types.includes('Files')

/** The running remote desktop. `full`: it has a window to itself; else a card on the Link page. */
export function LinkSessionView({ full = false }: { full?: boolean }) {
  const isViewer = useDeskState(({ role }) => role === 'watch')
  const isTrusted = useDeskState(({ trusted }) => trusted !== undefined)
  const [isOver, setOver] = useState(false)
  const [draft, setDraft] = useState('')
  const picker = useRef<HTMLInputElement>(null)

  const services: SideServices = { draft, onDraft: setDraft, onPickFiles: () => picker.current?.click() }
  return (
    <div
      className={`link-view${full ? ' link-view-full' : ''}${isOver ? ' link-view-drop' : ''}`}
      onDragOver={(event) => {
        if (!carriesFiles(event)) return
        event.preventDefault()
        setOver(!isTrusted)
      }}
      onDragLeave={(event) => {
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setOver(false)
      }}
      onDrop={(event) => {
        if (!carriesFiles(event)) return
        event.preventDefault()
        setOver(false)
        sendFiles(event.dataTransfer.files)
      }}
    >
      {full && isViewer ? <RemoteScreen {...services} /> : <DeskCard {...services} />}
      {!isTrusted && (
        <input
          ref={picker}
          type="file"
          multiple
          hidden
          onChange={({ currentTarget }) => {
            sendFiles([...(currentTarget.files ?? [])])
            currentTarget.value = '' // the same file can be chosen again
          }}
        />
      )}
    </div>
  )
}
