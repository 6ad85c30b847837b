import { type MouseEvent, useState } from 'react'
import { patchChatScreen, useChatScreen } from '@/chat/chatScreenStore'
import { ChatListMenu } from '@/chat/menus/ChatListMenu'
import { writeOn } from '@/chat/text/chatEvents'
import { isDialogOpen } from '@/core/window/shortcuts'
import { IconButton } from '@/look/controls/IconButton'
import { SearchField } from '@/look/controls/SearchField'
import { openDomvaraMap } from '@/media/map/peopleMap'
import { useIsPlaceShown } from '@/media/map/useOwnSharerNames'

/** The search through everything, and the menu for all that is new. */
export function ListTools() {
  const query = useChatScreen((screen) => screen.listQuery)
  const menu = useChatScreen((screen) => screen.listMenu)
  const isPlaceShown = useIsPlaceShown() // or he forgets it
  const [button, setButton] = useState<HTMLButtonElement | null>(null)
  const toggleMenu = (event: MouseEvent<HTMLElement>) => {
    const { left, bottom } = event.currentTarget.getBoundingClientRect()
    patchChatScreen({ listMenu: menu ? null : { x: left, y: bottom } })
  }
  return (
    <div className="chat-list-tools">
      <IconButton
        ref={setButton}
        icon="more"
        label="Меню: новый разговор, группа, архив"
        title="Меню"
        aria-haspopup="menu"
        aria-expanded={menu !== null}
        onClick={toggleMenu}
      />
      {menu && <ChatListMenu at={menu} opener={button} />}
      <SearchField
        label="Поиск чатов, сообщений и людей"
        placeholder="чаты, сообщения, люди"
        value={query}
        autoComplete="off"
        onChange={(listQuery) => patchChatScreen({ listQuery })}
        onKeyDown={(event) => {
          if (event.key !== 'Escape' || (!query && isDialogOpen())) return
          event.preventDefault() // or the same key takes back an answer that he has begun there
          writeOn()
        }}
      />
      {isPlaceShown && (
        <IconButton className="chat-list-place" icon="globe" label="Ваше место видно" onClick={openDomvaraMap} />
      )}
    </div>
  )
}
