/** Each document about the state of a session or workspace carries it as `v`. */
export const STATUS_SCHEMA_VERSION = 1;

/** Of what the agent sends unasked. */
export const NOTIFICATION_VERSION = 1;

/** Of an event of a session, as its clients get it. */
export const EVENT_SCHEMA_VERSION = 1;
