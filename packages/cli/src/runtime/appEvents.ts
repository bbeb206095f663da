import { EventEmitter } from 'node:events';

interface AppEvents {
  /** An error that no code handled, as a text for the user. */
  'log-error': [text: string];
  'open-debug-console': [];
}

/** What any part of the process has to tell the interface, if there is one. */
export const appEvents = new EventEmitter<AppEvents>();
