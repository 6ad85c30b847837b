import type { ReactNode } from 'react'
import { SUPPORT_CHAT_URL } from '@/core/deployment'
import { Button } from '@/look/controls/Button'

const Answer = ({ to, children }: { to: string; children: ReactNode }) => (
  <details>
    <summary>{to}</summary>
    <p>{children}</p>
  </details>
)

/** @param props.profilePath where this device keeps the profile, when known */
export function LoginHelp({ id, profilePath }: { id: string; profilePath: string }) {
  return (
    <section id={id} className="login-help" aria-label="Вопросы о входе">
      <Answer to="Где взять логин и домен?">
        Их выдаёт тот, кто завёл вашу семью в Tremzor. Общего сервера нет – только домен вашей семьи или организации.
      </Answer>
      <Answer to="Нужно ли входить каждый раз?">
        Нет. Вход запоминается: в следующий раз приложение откроется сразу в переписке. Выйти – кнопкой «Выйти» в
        паспорте.
      </Answer>
      <Answer to="Забыли пароль или не получается войти?">Напишите в поддержку – поможем восстановить доступ.</Answer>
      {profilePath && (
        <Answer to="Где хранится профиль?">
          <code>{profilePath}</code>
        </Answer>
      )}
      <Button icon="telegram" onClick={() => window.open(SUPPORT_CHAT_URL, '_blank', 'noopener')}>
        Поддержка в Telegram
      </Button>
    </section>
  )
}
