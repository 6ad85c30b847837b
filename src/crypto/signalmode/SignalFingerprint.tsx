export const SignalFingerprint = ({ caption, text }: { caption: string; text: string }) => (
  <p className="signal-fingerprint">
    <small>{caption}</small>
    <code>{text}</code>
  </p>
)
