import { useState } from 'react'
import { createPortal } from 'react-dom'
import { toastRoot } from '@/core/notify/toast'
import { Progress } from '@/look/controls/Progress'
import { type DownloadJob, downloadPercent, downloadPhaseLabel, useDownloadJobs } from '@/media/download/downloadJobs'
import './download.css'

const SHOWN = 2

function DownloadCard({ job: { label, progress } }: { job: DownloadJob }) {
  const phase = downloadPhaseLabel(progress)
  const percent = downloadPercent(progress)
  return (
    <div className="toast download-card">
      <strong className="ui-cut" title={label}>
        {label}
      </strong>
      <span>{percent === undefined ? phase : `${phase} ${percent}%`}</span>
      <Progress
        label={`Скачивание · ${label}`}
        hideLabel
        value={percent === undefined ? undefined : percent / 100}
        valueText={percent === undefined ? phase : undefined}
      />
    </div>
  )
}

/** The attachments that are being saved, among the toasts. Stands once in the window. */
export function DownloadAnnouncements() {
  const [root] = useState(toastRoot)
  const jobs = useDownloadJobs((state) => state.jobs)
  const shown = [...jobs.entries()].slice(0, SHOWN)
  return createPortal(
    <>
      <div className="ui-unseen" role="status" aria-atomic>
        {shown.map(([, { label, progress }]) => `${label}. ${downloadPhaseLabel(progress)}`).join(' ')}
      </div>
      {/* In a box of their own: new toasts push out the older ones beside them. */}
      <div className="download-cards">
        {shown.map(([key, job]) => (
          <DownloadCard key={key} job={job} />
        ))}
        {jobs.size > SHOWN && <div className="toast download-card">Ещё {jobs.size - SHOWN}</div>}
      </div>
    </>,
    root,
  )
}
