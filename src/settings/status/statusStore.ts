/*
 * Holds the state of connection and updates, and turns changes of it into journal lines and local
 * error reports. Setters compare the incoming state with the stored one, store it, and then write
 * notes, so repeated reports stay quiet. Screens don't read a finished status from here: it is
 * derived from the raw fields on demand.
 */
import { useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { reportLocalError } from '@/core/log/errorJournal'
import { observableStore } from '@/core/observableStore'
import type { UpdateState } from '@/core/platform/bridgeTypes'
import type { ConnectionState } from '@/core/session/sessionState'
import {
  type ConnectionStatus,
  currentHumanText,
  deriveConnectionStatus,
  isExpected,
  type StatusFields,
} from '@/settings/status/connectionStatus'
import { appendJournalEntry, loadJournal, saveJournal, type StatusJournalEntry } from '@/settings/status/statusJournal'
import { connectionChangeNote, updateChangeNote } from '@/settings/status/statusTexts'
import { mergeUpdateState, nextReadyVersion } from '@/settings/status/updateView'

interface StatusState extends StatusFields {
  connectionExpected: boolean
  /** Seconds until the downloaded update is installed. */
  countdown: number | null
  /** Oldest first. */
  journal: readonly StatusJournalEntry[]

  setNet: (
    conn: ConnectionState,
    netDown: boolean,
    sessionError: string | null,
    options?: { deviceOnline?: boolean | null; connectionExpected?: boolean },
  ) => void
  /** Takes a state of the shell's updater. */
  setUpdate: (next: UpdateState) => void
  setWebUpdate: (waits: boolean) => void
  setCountdown: (seconds: number | null) => void
  /** Writes a line into the journal. */
  note: (kind: StatusJournalEntry['kind'], text: string) => void
}

/**
 * Turns true at the first "online" and stays so until the page is loaded again; it tells a first
 * login from a return.
 */
let everOnline = false
let lastHumanText: string | null = null
/**
 * Kept apart from the stored update, which also passes through "checking" and "idle". With "none",
 * "checking", "none" the second "none" is compared with the first and adds no line.
 */
let lastNotedUpdate: UpdateState = { status: 'idle' }

export const useStatusStore = observableStore<StatusState>((set, get) => {
  /** Once, until the need has passed in between. */
  const noteHumanAction = () => {
    // Reads the store, so it must run after the setter's own set(). A null text is remembered too,
    // which lets the same need be noted again later.
    const text = currentHumanText(get())
    if (text !== null && text !== lastHumanText) get().note('human', text)
    lastHumanText = text
  }

  return {
    netDown: false,
    conn: 'idle',
    sessionError: null,
    update: { status: 'idle' },
    readyVer: null,
    webUpdate: false,
    deviceOnline: null,
    connectionExpected: false,
    countdown: null,
    journal: loadJournal(),

    setNet(conn, netDown, sessionError, options = {}) {
      const before = get()
      // An omitted value resets the field to null; it doesn't keep the earlier one.
      const deviceOnline = options.deviceOnline ?? null
      const expected = isExpected({ conn, connectionExpected: options.connectionExpected })
      // True just on the change to false, so further calls while the device is offline neither
      // note nor report it again.
      const lostNetwork = deviceOnline === false && before.deviceOnline !== false
      let note: string | null = null
      if (lostNetwork) note = 'Устройство сообщает: сети нет'
      else if (expected || conn === 'online')
        note = connectionChangeNote(
          { conn: before.conn, down: before.netDown, everOnline },
          { conn, down: netDown, error: sessionError },
        )
      // Has to follow the note above: set earlier, the very first login would read as a return.
      everOnline ||= conn === 'online'
      set({ conn, netDown, sessionError, deviceOnline, connectionExpected: expected })
      if (lostNetwork) reportLocalError('passport', 'connection')
      if (expected && netDown && !before.netDown) reportLocalError('chats', 'connection')
      if (note) get().note('net', note)
      noteHumanAction()
    },

    setUpdate(next) {
      const before = get()
      // The merged state counts from here on, not `next`: a "checking" that comes after "ready"
      // leaves "ready" in place.
      const update = mergeUpdateState(before.update, next)
      set({ update, readyVer: nextReadyVersion(before.readyVer, update) })
      if (update.status === 'error' && before.update.status !== 'error') reportLocalError('passport', 'update')
      if (update.status !== 'checking' && update.status !== 'idle') {
        const note = updateChangeNote(lastNotedUpdate, update)
        lastNotedUpdate = update
        if (note) get().note('update', note)
      }
      noteHumanAction()
    },

    setWebUpdate(webUpdate) {
      const isNew = webUpdate && !get().webUpdate
      set({ webUpdate })
      if (isNew) get().note('update', 'Есть новая версия страницы')
    },

    setCountdown: (countdown) => set({ countdown }),

    note(kind, text) {
      const journal = appendJournalEntry(get().journal, { at: Date.now(), kind, text })
      set({ journal })
      // The list in memory may hold 200 entries, while the stored one keeps the newest 50.
      saveJournal(journal)
    },
  }
})

/**
 * Leaves out the countdown and the journal, so a tick or a new line doesn't render the status
 * views again.
 */
const fieldsOf = (state: StatusState): StatusFields => ({
  netDown: state.netDown,
  conn: state.conn,
  sessionError: state.sessionError,
  update: state.update,
  readyVer: state.readyVer,
  webUpdate: state.webUpdate,
  deviceOnline: state.deviceOnline,
  connectionExpected: state.connectionExpected,
})

/** How the program stands, for a screen. */
export function useConnectionStatus(): ConnectionStatus {
  // fieldsOf builds a new object each time; the shallow comparison hands back the earlier one
  // while its fields are equal, and without it the memo below would never hold.
  const fields = useStatusStore(useShallow(fieldsOf))
  return useMemo(() => deriveConnectionStatus(fields), [fields])
}

export const connectionStatusNow = (): ConnectionStatus => deriveConnectionStatus(useStatusStore.getState())
