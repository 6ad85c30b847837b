import { Button } from '@/look/controls/Button'
import { type ReportButtonProps, useReportSending } from '@/settings/reports/useReportSending'
import './reports.css'

/** Sends what a screen has found out to the developers. Another text needs another `key`. */
export function SendToDevelopersButton(props: ReportButtonProps) {
  const { send, sending, thanks, label, failure } = useReportSending(props)
  return (
    <span className="report-sending">
      {!thanks && (
        <Button small icon="send" busy={sending} onClick={send}>
          {label}
        </Button>
      )}
      <span role="status">{thanks ?? failure}</span>
    </span>
  )
}
