/** An in-place `sed` substitution as an edit that can be looked at before it happens. */
import { lstat } from 'node:fs/promises';
import path from 'node:path';
import type { TextFileMeta } from '../../files/content/textEncoding.ts';
import type { SedEditInfo } from '../../shell/sed/sedCommand.ts';
import { canCompileSedPattern } from '../../shell/sed/sedPattern.ts';
import { applySedSubstitution } from '../../shell/sed/sedSubstitution.ts';
import { runInTime } from '../../utils/async/runInTime.ts';
import { waitForAbortable } from '../../utils/async/waitForAbortable.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { resolvePath } from '../../utils/paths/paths.ts';
import { type FileDiffDisplay, ToolErrorType, type ToolResult } from '../base/toolTypes.ts';
import {
  assertPriorRead,
  describeChange,
  type FileChangeConfig,
  readCurrentText,
} from '../files/fileChange.ts';
import { isTimeout } from './foregroundLimit.ts';

export interface PreparedSedEdit {
  filePath: string;
  fileName: string;
  originalContent: string;
  newContent: string;
  meta: TextFileMeta;
}

/** Only the real `sed` can do this exactly as the user expects it. */
export class SedSimulationError extends Error {
  override readonly name = 'SedSimulationError';
}

export class SedCancelledError extends Error {
  override readonly name = 'SedCancelledError';
}

/**
 * Works out what the substitution makes of the file as it is now. A file that the model has not read
 * ends the whole call; every other failure leaves the command to the shell.
 */
export async function prepareSedEdit(
  config: FileChangeConfig,
  directory: string,
  edit: SedEditInfo,
): Promise<PreparedSedEdit> {
  const filePath = resolvePath(directory, edit.filePath);
  if ((await lstat(filePath)).isSymbolicLink()) {
    throw new SedSimulationError(
      `sed edit target '${filePath}' is a symlink; falling back to shell execution`,
    );
  }
  if (!canCompileSedPattern(edit)) throw new SedSimulationError(INEXACT);
  await assertPriorRead(config, filePath, 'editing');
  const { content, meta } = await readForSimulation(config, filePath);
  if (!canCompileSedPattern(edit, content)) throw new SedSimulationError(INEXACT);
  return {
    filePath,
    fileName: path.basename(filePath),
    originalContent: content,
    newContent: substitute(content, edit),
    // To `sed` a CR is a character like any other, and who removes it wants it gone.
    meta: withoutLineEnding(meta),
  };
}

function withoutLineEnding({ lineEnding: _, ...meta }: TextFileMeta): TextFileMeta {
  return meta;
}

const INEXACT = 'This substitution can only be done by sed itself.';

async function readForSimulation(config: FileChangeConfig, filePath: string) {
  try {
    const current = await readCurrentText(config, filePath);
    if (current) return current;
  } catch (error) {
    throw new SedSimulationError(getErrorMessage(error), { cause: error });
  }
  throw new SedSimulationError(`${filePath} does not exist.`);
}

/** On a long line the engine may need minutes where `sed` needs no time. */
function substitute(content: string, edit: SedEditInfo): string {
  try {
    return runInTime(() => applySedSubstitution(content, edit), MAX_SIMULATION_MS);
  } catch (error) {
    throw new SedSimulationError(getErrorMessage(error), { cause: error });
  }
}

export function makeSedEditDisplay(edit: PreparedSedEdit): FileDiffDisplay {
  const { filePath, originalContent, newContent } = edit;
  return describeChange(filePath, originalContent, newContent).display;
}

const MAX_SIMULATION_MS = 500;

/**
 * Waits no longer than the signal allows. The operation itself goes on, so this is for preparing an
 * edit only: a write that has begun is waited for.
 */
export async function waitForSedOperation<Result>(
  operation: () => Result | Promise<Result>,
  signal: AbortSignal,
): Promise<Result> {
  try {
    signal.throwIfAborted();
    return await waitForAbortable(Promise.resolve().then(operation), signal);
  } catch (error) {
    throw signal.aborted && error === signal.reason
      ? new SedCancelledError('The edit was cancelled.')
      : error;
  }
}

export function sedEditCancelledResult(signal: AbortSignal, timeoutMs: number): ToolResult {
  if (!isTimeout(signal)) {
    return {
      llmContent: 'Command was cancelled by user before it could complete.',
      returnDisplay: 'Command cancelled by user.',
    };
  }
  const message = `Command timed out after ${timeoutMs}ms before it could complete.`;
  const text = `${message} There was no output before it timed out.`;
  return {
    llmContent: text,
    returnDisplay: text,
    error: { message, type: ToolErrorType.EXECUTION_TIMEOUT },
  };
}
