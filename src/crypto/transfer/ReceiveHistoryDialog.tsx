import { useEffect, useState } from 'react'
import { userErrorText } from '@/core/errorText'
import { showMissingPart } from '@/core/notify/showFailure'
import { copyTextQuietly } from '@/core/window/copyText'
import { shellKeepsHistory } from '@/crypto/recovery/authorizations'
import { ONLY_THE_LAST } from '@/crypto/transfer/historyArchive'
import { closeHistoryReceive, type ReceivedHistory, startHistoryReceive } from '@/crypto/transfer/receiveHistory'
import { qrPicture } from '@/look/canvas/qrPicture'
import { Button } from '@/look/controls/Button'
import { TextArea } from '@/look/controls/Field'
import { Notice } from '@/look/controls/Notice'
import { Spinner } from '@/look/controls/Spinner'
import { Dialog } from '@/look/dialogs/Dialog'
import './transfer.css'

const QR = { width: 280, margin: 1 }

/**
 * Shows the new device's code and waits for the history. What the dialog opened ends with it. A code that failed has
 * ended: another one takes its place, since the old device asks to see the code again.
 */
function useHistoryReceive() {
  const [code, setCode] = useState('')
  const [image, setImage] = useState('')
  const [status, setStatus] = useState('Ожидаю перенос со старого устройства…')
  const [failure, setFailure] = useState('')
  const [received, setReceived] = useState<ReceivedHistory>()

  const tell = (text: string) => {
    setFailure('')
    setStatus(text)
  }

  useEffect(() => {
    let closed = false
    let session = ''
    const whileOpen =
      <T,>(set: (value: T) => void) =>
      (value: T) => {
        if (!closed) set(value)
      }
    const open = async () => {
      const started = await startHistoryReceive({
        onStatus: whileOpen(tell),
        onDone: whileOpen(setReceived),
        onError: whileOpen((text) => {
          setFailure(text)
          show()
        }),
      })
      if (closed) return closeHistoryReceive(started.id)
      session = started.id
      setCode(started.payload)
      whileOpen(setImage)(await qrPicture(started.payload, QR))
    }
    const show = () =>
      void open().catch((error: unknown) => {
        showMissingPart(error)
        whileOpen(setFailure)(userErrorText(error))
      })
    show()
    return () => {
      closed = true
      closeHistoryReceive(session)
    }
  }, [])

  const copy = async () => {
    if (await copyTextQuietly(code)) tell('Код скопирован – вставьте его на старом устройстве.')
    else setFailure('Не удалось скопировать')
  }
  return { code, image, status, failure, received, copy }
}

/** A plain page can't store messages; a backup file brings the keys that decrypt the archive there every time. */
const howLong = () =>
  shellKeepsHistory()
    ? 'Они уже в списке и останутся после перезапуска.'
    : 'Они в списке, пока открыта страница: браузер переписку не хранит. Чтобы она осталась, получите её в приложении Tremzor для Windows или Android.'

export function ReceiveHistoryDialog({ onClose }: { onClose: () => void }) {
  const { code, image, status, failure, received, copy } = useHistoryReceive()
  if (received)
    return (
      <Dialog
        title="Получить историю"
        onClose={onClose}
        actions={
          <Button kind="filled" onClick={onClose}>
            Готово
          </Button>
        }
      >
        <Notice tone="ok">
          {`История получена: чатов ${received.chats}, сообщений ${received.messages}. ${howLong()}`}
        </Notice>
        {received.partial && <Notice tone="warn">{ONLY_THE_LAST}</Notice>}
      </Dialog>
    )
  return (
    <Dialog
      title="Получить историю"
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>Отмена</Button>
          <Button kind="filled" icon="copy" disabled={!code} onClick={() => void copy()}>
            Копировать код
          </Button>
        </>
      }
    >
      <p>
        Это новое устройство. На старом откройте любой чат или Паспорт → Параметры → Шифрование, нажмите «Отправить
        историю» и отсканируйте код камерой. Нет камеры – скопируйте код, перешлите его себе, например почтой, и
        вставьте там.
      </p>
      {!shellKeepsHistory() && <p>В браузере переписка будет видна, пока открыта страница: он её не хранит.</p>}
      {/* Below the code, which fills a low window, nobody would read why it failed. */}
      {failure ? (
        <Notice tone="error">{failure}</Notice>
      ) : (
        <p className="transfer-status" role="status">
          <Spinner />
          {status}
        </p>
      )}
      <div className="transfer-qr">{image ? <img src={image} alt="QR переноса" /> : <p>Генерирую код…</p>}</div>
      {code && (
        <TextArea
          label="Код переноса"
          hideLabel
          readOnly
          value={code}
          onFocus={(event) => event.currentTarget.select()}
        />
      )}
    </Dialog>
  )
}
