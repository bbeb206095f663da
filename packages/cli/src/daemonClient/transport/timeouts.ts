import { MCP_RESTART_SERVER_DEADLINE_MS } from '@tarn-code/acp-bridge/timeouts/mcpTimeouts';

export const DEFAULT_FETCH_TIMEOUT_MS = 30_000;
export const DEFAULT_PROVIDER_MUTATION_TIMEOUT_MS = 120_000;
export const EXTENSION_ARCHIVE_UPLOAD_TIMEOUT_MS = 300_000;
export const VOICE_TRANSCRIPTION_DEFAULT_TIMEOUT_MS = 120_000;
export const BRANCH_TIMEOUT_MS = 120_000;
/** The daemon gives a tool server this long, and then has to tell of it. */
export const MCP_RESTART_DEFAULT_TIMEOUT_MS = MCP_RESTART_SERVER_DEADLINE_MS + 30_000;
/** The agent may need a minute to start and another one for the session. */
export const SESSION_CREATION_TIMEOUT_MS = 130_000;
export const DEFAULT_SESSION_RESTORE_TIMEOUT_MS = 130_000;
export const SESSION_RESTORE_TIMEOUT_HEADROOM_MS = 10_000;
/** The longest time that a timer can wait. */
export const MAX_TIMER_DELAY_MS = 2 ** 31 - 1;
