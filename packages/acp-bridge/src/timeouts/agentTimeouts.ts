/** How long an agent may take for what it is asked, unless the daemon's options say otherwise. */
export const DEFAULT_INIT_TIMEOUT_MS = 60_000;
export const SESSION_TRANSCRIPT_TIMEOUT_MS = 60_000;
export const SESSION_CONTROL_TIMEOUT_MS = 30_000;
export const SESSION_RECAP_TIMEOUT_MS = 90_000;
export const SESSION_BTW_TIMEOUT_MS = 90_000;
export const WORKSPACE_MEMORY_REMEMBER_TIMEOUT_MS = 600_000;
