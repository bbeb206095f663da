/*
 * Turns whatever was thrown into a sentence for the user and the one step that may help. The kind
 * of error is asked first, then the daemon's code, then its own words, and last the plain message.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import {
  DaemonHttpError,
  DaemonTimeoutError,
  DaemonUnreachableError,
} from '../../daemonClient/daemonClientErrors.ts';
import { t } from '../../i18n/translate.ts';

export interface Trouble {
  text: string;
  /** The way out. */
  wayOut: 'retry' | 'unarchive' | 'signIn' | 'begin' | 'reload';
}

/** A sentence for a user, and what helps. */
export function describeTrouble(error: unknown): Trouble {
  if (error instanceof DaemonUnreachableError || error instanceof DaemonTimeoutError) {
    return { text: t('The daemon does not answer.'), wayOut: 'retry' };
  }
  if (error instanceof DaemonHttpError) {
    // A known code wins over what the daemon wrote, since its sentence is translated and may name
    // a better way out than trying again. An unknown code falls through to the daemon's text.
    const trouble = TROUBLES[error.code ?? '']?.();
    if (trouble) return trouble;
    const said = error.body['error'];
    if (typeof said === 'string' && said) return { text: said, wayOut: 'retry' };
  }
  const text = getErrorMessage(error);
  // The daemon was updated long ago, and no longer has the parts of this page that are loaded late.
  return /dynamically imported module|module script/i.test(text)
    ? { text: t('There is a new version.'), wayOut: 'reload' }
    : { text, wayOut: 'retry' };
}

/**
 * Functions rather than finished objects, so that `t` is called when a trouble is described and
 * not already when this module loads.
 */
const TROUBLES: Readonly<Record<string, () => Trouble>> = {
  session_not_found: () => ({ text: t('This session does not exist any more.'), wayOut: 'begin' }),
  session_archived: () => ({ text: t('This session is archived.'), wayOut: 'unarchive' }),
  session_writer_conflict: () => ({
    text: t('This session is open in a terminal. Close it there to go on here.'),
    wayOut: 'retry',
  }),
  sign_in_required: () => ({ text: t('You are not signed in.'), wayOut: 'signIn' }),
  agent_unavailable: () => ({ text: t('The agent does not start.'), wayOut: 'retry' }),
  channel_closed: () => ({ text: t('The agent has stopped.'), wayOut: 'retry' }),
  agent_timeout: () => ({ text: t('The agent does not answer.'), wayOut: 'retry' }),
  session_limit: () => ({
    text: t('Too many sessions are open. Close one that you do not need.'),
    wayOut: 'retry',
  }),
};
