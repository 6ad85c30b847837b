import { refreshCabinModeration } from '@/cabins/moderation/watchModeration'
import { HEARD_WHEN_COMPARED, useNewDeviceOwner } from '@/cabinui/people/newDevice'
import type { OpenCabin } from '@/cabinui/screen/useOpenCabin'
import { RequestBar } from '@/cabinui/tresic/RequestBar'
import { openOmemoDevices } from '@/chat/menus/ContactDevices'
import { chatName } from '@/core/chatprefs/chatName'
import { Button } from '@/look/controls/Button'
import { Notice } from '@/look/controls/Notice'

/** What people in the cabin should know while it lasts. */
export function CabinNotes({ cabin: { room, media, moderation, music } }: { cabin: OpenCabin }) {
  const status = moderation?.status
  const newcomer = useNewDeviceOwner()
  const isSilent = media.room === room && media.sharing && media.sharingAudio === 'unavailable'
  return (
    <>
      <RequestBar music={music} />
      {newcomer && (
        <Notice
          tone="warn"
          icon="lock"
          title={`Новое устройство: ${chatName(newcomer)}`}
          action={<Button onClick={() => openOmemoDevices(newcomer)}>Сверить отпечаток</Button>}
        >
          {HEARD_WHEN_COMPARED}
        </Notice>
      )}
      {(status === 'loading' || status === 'unavailable') && !music.isCutOff && (
        <Notice
          action={
            <Button small onClick={() => void refreshCabinModeration()}>
              Проверить снова
            </Button>
          }
        >
          Проверяем ограничения микрофонов. Голос приостановлен до ответа сервера.
        </Notice>
      )}
      {status === 'ready' && !moderation?.compatible && (
        <Notice tone="warn">
          В голосе есть старая версия приложения. Заглушение у всех требует обновления участников; старые версии могут
          не соблюдать ограничения.
        </Notice>
      )}
      {isSilent && <Notice>Устройство не передало звук – показ без звука</Notice>}
    </>
  )
}
