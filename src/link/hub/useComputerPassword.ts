import { useEffect, useReducer, useState } from 'react'
import { reportLocalError } from '@/core/log/errorJournal'
import { showToast } from '@/core/notify/toast'
import { requestGeneration } from '@/core/requestGeneration'
import { useSettings } from '@/core/settings/settingsStore'
import {
  changeEnrolledPassword,
  initializeLinkEnrollment,
  revealEnrolledPassword,
} from '@/link/device/computerPassword'
import { enableEnrolledPassword, enrolledPasswordEnabled } from '@/link/device/enrollment'
import { newComputerPassword } from '@/link/device/passwordProof'
import { isLinkAccount } from '@/link/hub/isLinkAccount'
import { announceLinkCard } from '@/link/session/announceCard'

const announce = () => void announceLinkCard(true).catch(() => {}) // the next card says it

/** The password of this computer, which a Windows computer alone has, and whether it opens without a question. */
export function useComputerPassword(owner: string, windows: boolean) {
  const setting = useSettings((settings) => settings.linkOpen)
  const [password, setPassword] = useState('')
  const [, drawAgain] = useReducer((count: number) => count + 1, 0)
  const [steps] = useState(requestGeneration)

  useEffect(() => {
    const isLatest = steps.begin()
    const isCurrent = () => isLatest() && isLinkAccount(owner)
    const prepare = async () => {
      await initializeLinkEnrollment(owner, windows, isCurrent)
      return windows && isCurrent() ? revealEnrolledPassword(owner, isCurrent) : ''
    }
    prepare().then(
      (found) => {
        if (found && isCurrent()) setPassword(found)
      },
      () => {
        if (!isCurrent()) return
        reportLocalError('link', 'storage')
        showToast('Не удалось подготовить пароль этого компьютера.')
      },
    )
    return steps.retire
  }, [owner, windows, steps])

  const rotate = async () => {
    const fresh = newComputerPassword()
    const isLatest = steps.begin()
    const isCurrent = () => isLatest() && isLinkAccount(owner)
    const changed = await changeEnrolledPassword(owner, fresh, isCurrent).catch(() => false)
    if (!isCurrent()) return
    if (!changed) return showToast('Не удалось сохранить пароль этого компьютера.')
    setPassword(fresh)
    announce()
  }

  const setOpen = (open: boolean) => {
    if (!enableEnrolledPassword(owner, open)) return showToast('Сначала подготовьте пароль этого компьютера.')
    drawAgain()
    announce()
  }

  return {
    /** Empty while it can't be shown. */
    password,
    isOpen: enrolledPasswordEnabled(owner, setting),
    rotate: () => void rotate(),
    setOpen,
  }
}

export type ComputerPassword = ReturnType<typeof useComputerPassword>
