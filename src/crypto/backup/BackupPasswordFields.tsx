import { Field } from '@/look/controls/Field'

interface BackupPasswordFieldsProps {
  password: string
  setPassword: (password: string) => void
  again: string
  setAgain: (again: string) => void
  /** A mistyped password would make the file useless, so a new one is typed twice. */
  needAgain: boolean
}

export function BackupPasswordFields({ password, setPassword, again, setAgain, needAgain }: BackupPasswordFieldsProps) {
  return (
    <>
      <Field
        type="password"
        autoComplete="new-password"
        label="Пароль бэкапа"
        hideLabel
        placeholder="пароль бэкапа (от 8 символов)"
        value={password}
        onChange={(event) => setPassword(event.target.value)}
      />
      {needAgain && (
        <Field
          type="password"
          autoComplete="new-password"
          label="Пароль бэкапа ещё раз"
          hideLabel
          placeholder="ещё раз"
          value={again}
          onChange={(event) => setAgain(event.target.value)}
        />
      )}
    </>
  )
}

/** Two devices with one key would each read a part of what people write. */
export const OneDeviceOnly = () => (
  <p>
    Ключ из файла – для одного устройства. Если прежнее ещё работает, войдите на нём заново: Tremzor предложит это там,
    как только вы напишете отсюда.
  </p>
)
