import { type MouseEvent, useCallback, useState } from 'react'
import { serviceHeader } from '@/cabinui/ports'
import { attempt } from '@/cabinui/attempt'
import { CabinRow } from '@/cabinui/section/CabinRow'
import type { NewCabinDraft } from '@/cabinui/section/newCabinDraft'
import { NewCabinForm } from '@/cabinui/section/NewCabinForm'
import { useCabinRefresh } from '@/cabinui/section/useCabinRefresh'
import { isSpaceHeadUnlocked } from '@/cabins/head/masterPassword'
import { cabinList } from '@/cabins/list/cabinList'
import type { CabinRow as Cabin } from '@/cabins/list/cabinListSnapshot'
import { useCabinSnapshot } from '@/cabins/list/useCabinSnapshot'
import { TresicListButton } from '@/cabinui/tresic/TresicListButton'
import { countOf } from '@/core/countOf'
import { useSession } from '@/core/session/sessionStore'
import { Button } from '@/look/controls/Button'
import { EmptyState } from '@/look/controls/EmptyState'
import { IconButton } from '@/look/controls/IconButton'
import { Notice } from '@/look/controls/Notice'
import { ContextMenu, type ContextMenuItem } from '@/look/menu/ContextMenu'
import { CLEAR_OF_TOASTS, useToastsAside } from '@/look/overlay/toastPlace'
import type { SharedLink } from '@/media/share/shareIntake'
import { isCircleCabin } from '@/xmpp/rooms/roomJid'

export function cabinCounts(cabins: readonly Cabin[]): string {
  const voices = cabins.reduce((sum, { inVoice }) => sum + inVoice.length, 0)
  return `${countOf(cabins.length, 'каюта', 'каюты', 'кают')} · ${voices} в голосе`
}

function menuItems(cabin: Cabin, onOpen: (cabin: Cabin) => void): ContextMenuItem[] {
  const open = {
    id: 'open',
    icon: 'room',
    label: cabin.here ? 'Открыть' : 'Войти',
    onClick: () => onOpen(cabin),
  } as const
  if (isCircleCabin(cabin.jid) || !(cabin.mine || isSpaceHeadUnlocked())) return [open]
  const remove = () => attempt(() => cabinList.remove(cabin.jid))
  return [open, { id: 'delete', icon: 'trash', label: 'Удалить каюту', danger: true, onClick: remove }]
}

interface CabinListProps {
  draft: NewCabinDraft
  onDraft: (change: Partial<NewCabinDraft>) => void
  sharedLink?: SharedLink
  onDropLink: () => void
  onOpen: (cabin: Cabin) => void
}

/** Who is in which cabin, and the way into each. */
export function CabinList({ draft, onDraft, sharedLink, onDropLink, onOpen }: CabinListProps) {
  const rows = useCabinSnapshot((cabins) => cabins.rows)
  const isInCabin = useCabinSnapshot((cabins) => cabins.current !== null)
  const isOnline = useSession(({ conn }) => conn === 'online')
  const { busy, error, refresh } = useCabinRefresh()
  const [menu, setMenu] = useState<{ cabin: Cabin; x: number; y: number }>()
  const showMenu = useCallback((cabin: Cabin, { clientX: x, clientY: y }: MouseEvent) => setMenu({ cabin, x, y }), [])
  useToastsAside()
  const actions = (
    <div className="cabins-actions" {...{ [CLEAR_OF_TOASTS]: '' }}>
      <span>{rows.length > 0 && cabinCounts(rows)}</span>
      <TresicListButton />
      <IconButton
        icon="refresh"
        label="Обновить список"
        title={busy ? 'Обновляем…' : 'Обновить список'}
        aria-busy={busy || undefined}
        disabled={busy || !isOnline}
        onClick={() => void refresh()}
      />
      <IconButton
        icon="plus"
        label="Новая каюта"
        aria-expanded={draft.open}
        onClick={() => onDraft({ open: !draft.open })}
      />
    </div>
  )
  return (
    <div className="cabins">
      {serviceHeader({ id: 'shuttle', scene: 'shuttle', actions })}
      {busy && (
        <p className="ui-unseen" role="status">
          Обновляем доступные вам каюты…
        </p>
      )}
      {error && rows.length > 0 && <Notice tone="warn">{error}</Notice>}
      {draft.open && <NewCabinForm draft={draft} onChange={onDraft} />}
      {sharedLink && (
        <Notice
          icon="link"
          title={sharedLink.title || 'Ссылка'}
          action={
            <Button small onClick={onDropLink}>
              Убрать
            </Button>
          }
        >
          {isInCabin ? 'Включите TREsic' : 'Откройте каюту'} – песня будет предложена там
        </Notice>
      )}
      <CabinNews onOpen={onOpen} />
      {rows.length > 0 ? (
        <ul className="cabin-list" aria-label="Каюты" {...{ [CLEAR_OF_TOASTS]: '' }}>
          {rows.map((cabin) => (
            <li key={cabin.jid}>
              <CabinRow cabin={cabin} onOpen={onOpen} onMenu={showMenu} />
            </li>
          ))}
        </ul>
      ) : (
        !draft.open && <NoCabins failed={error !== null} onCreate={() => onDraft({ open: true })} />
      )}
      {menu && (
        <ContextMenu
          x={menu.x}
          y={menu.y}
          title={menu.cabin.name}
          items={menuItems(menu.cabin, onOpen)}
          onClose={() => setMenu(undefined)}
        />
      )}
    </div>
  )
}

/** What keeps the open cabin silent is said on its own screen, which the user hasn't seen yet. */
function CabinNews({ onOpen }: Pick<CabinListProps, 'onOpen'>) {
  const open = useCabinSnapshot(({ rows }) => rows.find(({ here }) => here))
  const news = useCabinSnapshot(({ error, notice }) => error ?? notice)
  const isSilent = useCabinSnapshot(({ voice }) => voice === 'off')
  if (!open || !news || !isSilent) return null
  return (
    <Notice
      tone="warn"
      action={
        <Button small onClick={() => onOpen(open)}>
          Открыть каюту
        </Button>
      }
    >
      {news}
    </Notice>
  )
}

function NoCabins({ failed, onCreate }: { failed: boolean; onCreate: () => void }) {
  const loaded = useCabinSnapshot((cabins) => cabins.loaded)
  const isOnline = useSession(({ conn }) => conn === 'online')
  if (!isOnline) return <EmptyState icon="satellite" title="Нет связи – каюты появятся после подключения" />
  if (failed)
    return (
      <EmptyState
        icon="satellite"
        title="Не удалось получить полный список."
        text="Нажмите «Обновить список» ещё раз."
      />
    )
  if (!loaded) return <EmptyState icon="loading" title="Ищем каюты…" />
  return (
    <EmptyState icon="room" title="Кают пока нет." text="Создайте первую – и зовите своих.">
      <Button kind="filled" icon="plus" onClick={onCreate}>
        Создать каюту
      </Button>
    </EmptyState>
  )
}
