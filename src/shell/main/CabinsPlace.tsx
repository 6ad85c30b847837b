import { serviceHeader } from '@/cabinui/ports'
import { CabinsScreen } from '@/cabinui/section/CabinsScreen'
import { ServiceHeader } from '@/passport/header/ServiceHeader'
import { leaveScreen } from '@/shell/main/backSteps'
import { useShell } from '@/shell/main/shellStore'

serviceHeader.connect((props) => <ServiceHeader {...props} />) // it comes with the cabins, not with the program

const hideChats = () => useShell.setState({ roomsChatsHidden: true })

export const CabinsPlace = () => <CabinsScreen onBack={leaveScreen} onEnterCabin={hideChats} />
