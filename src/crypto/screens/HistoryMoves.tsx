import { useState } from 'react'
import { BackupDialog } from '@/crypto/backup/BackupDialog'
import { ReceiveHistoryDialog } from '@/crypto/transfer/ReceiveHistoryDialog'
import { SendHistoryDialog } from '@/crypto/transfer/SendHistoryDialog'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'

type Move = 'receive' | 'send' | 'export' | 'import'

/** The ways to take one's keys and messages along to another device. */
export function HistoryMoves({ signedIn }: { signedIn: boolean }) {
  const [open, setOpen] = useState<Move | null>(null)
  const close = () => setOpen(null)
  const opens = (move: Move) => ({ disabled: !signedIn, onClick: () => setOpen(move) })
  return (
    <>
      <h2>Перенос истории</h2>
      <Card title="История на новое устройство">
        <p>
          Старые зашифрованные сообщения новое устройство расшифровать не может (ключи ратчета ушли вперёд). Поэтому
          история переносится напрямую: старое устройство одобряет новое по коду и отдаёт свою расшифрованную копию –
          архив едет зашифрованным ключом из кода, сервер видит только шифр.
        </p>
        <div className="move-actions ui-buttons">
          <Button {...opens('receive')}>Получить историю (новое устройство)</Button>
          <Button {...opens('send')}>Отправить историю на новое устройство</Button>
        </div>
      </Card>

      <h2>Переезд с паролем</h2>
      <Card title="Файл ключа и ленты">
        <p>
          Ключ этого устройства и расшифрованные чаты в одном файле. Пароль только у вас: без него файл – камень. Так
          можно переустановить приложение и не плодить призрак OMEMO. Позже камень можно будет положить в своё
          пространство.
        </p>
        <div className="move-actions ui-buttons">
          <Button {...opens('export')}>Сохранить переезд</Button>
          <Button {...opens('import')}>Восстановить из файла</Button>
        </div>
      </Card>

      {open === 'receive' && <ReceiveHistoryDialog onClose={close} />}
      {open === 'send' && <SendHistoryDialog onClose={close} />}
      {(open === 'export' || open === 'import') && <BackupDialog mode={open} onClose={close} />}
    </>
  )
}
