/** After the wake phrase. */
export const COMMAND_MAX_CHARS = 300
/** With the wake phrase and whatever stands between it and the command. */
export const WAKE_INPUT_MAX_CHARS = 380

export const TIMER_MAX_SECONDS = 86_400
export const TIMER_NAME_MAX = 60

export const FOCUS_MIN_MINUTES = 1
export const FOCUS_MAX_MINUTES = 180
export const FOCUS_DEFAULT_MINUTES = 25
