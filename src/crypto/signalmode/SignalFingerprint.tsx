export const SignalFingerprint = ({ caption, text }: { caption: string; text: string }) => (
  <p className="signal-fingerprint">
    <small className="ui-hint">{caption}</small>
    <code>{text}</code>
  </p>
)
