import { type CSSProperties, type TouchEvent, useMemo } from 'react'
import { useFileDrop } from '@/chat/composer/useFileDrop'
import { openOmemoDevices } from '@/chat/menus/ContactDevices'
import { useWallpaper } from '@/chat/menus/keptWallpapers'
import { OpenChatView } from '@/chat/open/OpenChatView'
import { hapticLight } from '@/core/mobile/haptics'
import { createSwipeDetector } from '@/core/mobile/swipe'
import type { ChatMessage } from '@/core/session/chatMessage'
import type { Contact } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import { EmptyState } from '@/look/controls/EmptyState'
import { closeChat } from '@/shell/main/chatNavigation'
import { takeDroppedFiles } from '@/shell/main/fileDrop'
import { joinCabinFromInvite, useJoiningInvite } from '@/shell/main/joinFromInvite'

/** The open chat, or what to do instead. */
export function ChatArea({ account }: { account: string }) {
  const active = useSession((session) => session.contacts.find((contact) => contact.jid === session.activeJid))
  if (active) return <ActiveChat account={account} contact={active} />
  return <EmptyState icon="satellite" title="Tremzor" text="Выберите диалог слева" />
}

/** A picture under a veil that keeps the texts on it readable. */
function wallpaperStyle(wallpaper: string | undefined): CSSProperties | undefined {
  if (!wallpaper) return undefined
  if (!/^(data:|http|blob:)/.test(wallpaper)) return { backgroundImage: wallpaper }
  const veil = 'linear-gradient(rgba(var(--black-rgb), 0.55), rgba(var(--black-rgb), 0.72))'
  return { background: `${veil}, url(${JSON.stringify(wallpaper)}) center / cover` }
}

const EDGE = 24

function useSwipeBack() {
  return useMemo(() => {
    const swipe = createSwipeDetector({
      onSwipe(direction) {
        if (direction !== 'right') return
        hapticLight()
        closeChat()
      },
    })
    return {
      ...swipe,
      onTouchStart(event: TouchEvent) {
        if ((event.touches[0]?.clientX ?? EDGE) < EDGE) swipe.onTouchStart(event)
      },
      onTouchCancel: swipe.onTouchEnd, // the system's own gestures begin at this edge too
    }
  }, [])
}

const joinFromInvite = (message: ChatMessage) => void joinCabinFromInvite(message)

function ActiveChat({ account, contact }: { account: string; contact: Contact }) {
  const wallpaper = useWallpaper(contact.jid)
  const { over, handlers } = useFileDrop((files) => takeDroppedFiles(contact.jid, files))
  return (
    <div className="chat-area" style={wallpaperStyle(wallpaper)} {...handlers} {...useSwipeBack()}>
      <OpenChatView
        account={account}
        contact={contact}
        onBack={closeChat}
        onTrustRequired={openOmemoDevices}
        onOmemoHelp={openOmemoDevices}
        onJoinCabinInvite={joinFromInvite}
        joiningCabinInviteKey={useJoiningInvite()}
      />
      {over && <p className="chat-area-drop">Отпустите файлы, чтобы отправить</p>}
    </div>
  )
}
