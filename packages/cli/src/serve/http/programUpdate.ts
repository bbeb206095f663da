import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { readText } from '@tarn-code/core/utils/json/members';

/** The program was replaced while the daemon runs. What is loaded goes on; anything else needs a restart. */
export class ProgramUpdatedError extends ServeError {
  override readonly name = 'ProgramUpdatedError';

  constructor(cause?: unknown) {
    super(PROGRAM_UPDATED_MESSAGE, { status: 503, code: 'program_updated', cause });
  }
}

export const PROGRAM_UPDATED_MESSAGE = 'tarn was updated. Restart the daemon.';

/** What the loader of the program's own files has thrown, for a caller. Any other error stays as it is. */
export function recognizeProgramUpdate(error: unknown): unknown {
  if (!isMissingProgramFile(error)) return error;
  noteProgramUpdate();
  return new ProgramUpdatedError(error);
}

/** The loader stands outside of the program, which can't import its error. */
export function isMissingProgramFile(error: unknown): boolean {
  return readText(error, 'code') === 'ERR_PROGRAM_REPLACED';
}

/** From now on the status tells it. */
export function noteProgramUpdate(): void {
  isUpdated = true;
}

export function wasProgramUpdated(): boolean {
  return isUpdated;
}

let isUpdated = false;
