import { type RefObject, useState } from 'react'
import { cabinList } from '@/cabins/list/cabinList'
import { cabinSession } from '@/cabins/ports'
import { attempt } from '@/cabinui/attempt'
import { HeadedPopover } from '@/cabinui/screen/HeadedPopover'
import type { OpenCabin } from '@/cabinui/screen/useOpenCabin'
import { displayCaptureSupported } from '@/calls/capture/captureSupport'
import { showLocalErrors } from '@/core/log/errorJournal'
import { useSettings } from '@/core/settings/settingsStore'
import { Button } from '@/look/controls/Button'
import { Row } from '@/look/controls/Row'
import { Switch } from '@/look/controls/Switch'
import { Icon, type IconName } from '@/look/icons/Icon'

interface CabinMoreMenuProps {
  cabin: OpenCabin
  anchor: RefObject<HTMLElement | null>
  mapShown: boolean
  onAccess: () => void
  onMap: () => void
  onJournal: () => void
  onClose: () => void
}

/** What one seldom does with a cabin. */
export function CabinMoreMenu({ cabin, anchor, mapShown, onAccess, onMap, onJournal, onClose }: CabinMoreMenuProps) {
  const [details, setDetails] = useState(false)
  const { isCircle, mine } = cabin
  const entry = (icon: IconName, title: string, open: () => void, disabled = false) => (
    <Row
      leading={<Icon name={icon} />}
      title={title}
      disabled={disabled}
      onClick={() => {
        onClose()
        open()
      }}
    />
  )
  return (
    <HeadedPopover
      icon="more"
      title={details ? 'Подробнее о каюте' : 'Ещё о каюте'}
      closeLabel="Закрыть меню каюты"
      anchor={anchor}
      onClose={onClose}
    >
      {details ? (
        <Details cabin={cabin} onBack={() => setDetails(false)} onClose={onClose} />
      ) : (
        <div className="cabin-more">
          {entry('contact', isCircle ? 'Участники круга' : 'Кто видит каюту', onAccess, !isCircle && !mine)}
          {entry('globe', mapShown ? 'Закрыть карту' : 'Карта каюты', onMap)}
          {entry('bug', 'Журнал каюты', onJournal)}
          {entry('log', 'Журнал ошибок', () => showLocalErrors('shuttle'))}
          <Row leading={<Icon name="more" />} title="Подробнее" onClick={() => setDetails(true)} />
        </div>
      )}
    </HeadedPopover>
  )
}

interface DetailsProps {
  cabin: OpenCabin
  onBack: () => void
  onClose: () => void
}

function Details({ cabin: { room, isCircle, mine, isHead, music }, onBack, onClose }: DetailsProps) {
  const hideVideo = useSettings((settings) => settings.cabinHideVideo)
  const listenOnly = useSettings((settings) => settings.cabinListenOnly)
  const patch = useSettings((settings) => settings.patch)
  const remove = () => {
    onClose()
    attempt(() => cabinList.remove(room))
  }
  return (
    <div className="cabin-details">
      <p>Стрелка возвращает к списку кают. Красная трубка завершает разговор.</p>
      <p>
        {displayCaptureSupported()
          ? 'Кнопка монитора открывает выбор экрана для демонстрации.'
          : 'На этом устройстве можно смотреть демонстрации.'}
      </p>
      <Switch label="Не получать видео" checked={hideVideo} onChange={(cabinHideVideo) => patch({ cabinHideVideo })} />
      <Switch label="Рация (пробел / зажать)" checked={music.ptt} onChange={cabinSession.setPtt} />
      <Switch label="Входить без микрофона" checked={listenOnly} onChange={cabinList.setListenOnly} />
      <footer>
        <Button icon="arrow-left" onClick={onBack}>
          Назад
        </Button>
        {!isCircle && (mine || isHead) && (
          <Button kind="danger" icon="trash" onClick={remove}>
            Удалить каюту
          </Button>
        )}
      </footer>
    </div>
  )
}
