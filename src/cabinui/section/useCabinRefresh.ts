import { useEffect, useState } from 'react'
import { cabinList } from '@/cabins/list/cabinList'
import { userErrorText } from '@/core/errorText'
import { requestGeneration } from '@/core/requestGeneration'
import { useSession } from '@/core/session/sessionStore'
import { captureSession } from '@/xmpp/client/captureSession'

interface RefreshState {
  busy: boolean
  error: string | null
}

const IDLE: RefreshState = { busy: false, error: null }

/** Reads the list when the section opens, at each new connection, and when the user asks. */
export function useCabinRefresh(): RefreshState & { refresh: () => Promise<void> } {
  const conn = useSession((session) => session.conn)
  const [state, setState] = useState(IDLE)
  const [{ refresh, reset }] = useState(() => {
    const requests = requestGeneration()
    return {
      refresh: async () => {
        const isWanted = requests.begin()
        const { client, sameConnection } = captureSession()
        const isOnline = () => useSession.getState().conn === 'online'
        const tell = (next: RefreshState) => {
          if (isWanted() && sameConnection() && isOnline()) setState(next)
        }
        if (!client || !isOnline()) {
          setState({ busy: false, error: 'Нет связи – обновите список после подключения' })
          return
        }
        setState({ busy: true, error: null })
        try {
          await cabinList.refresh()
          tell(IDLE)
        } catch (error) {
          tell({ busy: false, error: userErrorText(error, 'Не удалось обновить список кают. Попробуйте снова.') })
        }
      },
      reset: () => {
        requests.retire()
        setState(IDLE)
      },
    }
  })

  useEffect(() => {
    if (conn === 'online') void refresh()
    return reset
  }, [conn, refresh, reset])
  return { ...state, refresh }
}
