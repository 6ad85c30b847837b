import { CabinsScreen } from '@/cabinui/section/CabinsScreen'
import { leaveScreen } from '@/shell/main/backSteps'
import { useShell } from '@/shell/main/shellStore'

const hideChats = () => useShell.setState({ roomsChatsHidden: true })

export const CabinsPlace = () => <CabinsScreen onBack={leaveScreen} onEnterCabin={hideChats} />
