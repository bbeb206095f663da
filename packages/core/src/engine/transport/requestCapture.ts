/** Requests and answers as they went over the wire, kept on disk for the search for faults. */

import { randomBytes } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { redactLogCredentials } from '../../log/logRedaction.ts';
import { getErrorMessage, getErrorStatus, normalizeError } from '../../utils/errors/errors.ts';
import { safeJsonStringify } from '../../utils/json/safeJson.ts';
import { resolvePath } from '../../utils/paths/paths.ts';
import { PROMPT_MARK } from '../conversation/promptIds.ts';
import { getRateLimitErrorDetails } from '../retry/errorClassification.ts';

/** Headers have no place here: they hold the key. */
export interface RequestCapture {
  context?: CaptureContext;
  request: unknown;
  response?: unknown;
  error?: unknown;
}

export interface CaptureContext {
  promptId?: string;
  sessionId?: string;
}

/** Writes one exchange into a file of its own and gives its path. Names sort in the order of writing. */
export async function writeRequestCapture(
  folder: string,
  { context, request, response, error }: RequestCapture,
): Promise<string> {
  const time = takeTime();
  const failure = error === undefined ? undefined : describeFailure(error);
  const record = { timestamp: time, context, request, response, error: failure };
  // Written down before anything is awaited: the request may be changed for another attempt.
  const text = safeJsonStringify(record, 2);
  await prepareFolder(folder);
  const name = `openai-${time.replaceAll(':', '-')}-${randomBytes(4).toString('hex')}.json`;
  const path = join(folder, name);
  await writeFile(path, `${text}\n`, { mode: 0o600, flag: 'wx' });
  return path;
}

/** The folder may be any folder: only these files in it are captures. */
export function isRequestCaptureName(name: string): boolean {
  return /^openai-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d\.\d{3}Z-[\da-f]{8}\.json$/.test(name);
}

/** No two files of this process get the same time. */
function takeTime(): string {
  lastTime = Math.max(Date.now(), lastTime + 1);
  return new Date(lastTime).toISOString();
}

let lastTime = 0;

/**
 * The folder usually lies in a repository, where whole conversations must not be committed by
 * accident. One that was there before may be anything, such as the home folder, and stays as it is.
 */
async function prepareFolder(folder: string): Promise<void> {
  const created = await mkdir(folder, { recursive: true, mode: 0o700 });
  if (created) await writeFile(join(folder, '.gitignore'), '*\n', { mode: 0o600 });
}

function describeFailure(error: unknown): Record<string, unknown> {
  const { name, stack } = normalizeError(error);
  return {
    name,
    message: redactLogCredentials(getErrorMessage(error)),
    status: getErrorStatus(error),
    details: getRateLimitErrorDetails(error),
    stack: stack && redactLogCredentials(stack),
  };
}

/** Where captures go; a relative folder of the user's lies in the working folder. */
export function resolveOpenAILogDir(
  customFolder: string | undefined,
  workingFolder: string = process.cwd(),
): string {
  return customFolder
    ? resolvePath(workingFolder, customFolder)
    : join(workingFolder, 'logs', 'openai');
}

/** Which prompt and session a capture belongs to. */
export function contextForPromptId(promptId: string | undefined): CaptureContext | undefined {
  const trimmed = promptId?.trim();
  if (!trimmed) return undefined;
  const sessionId = sessionIdFromPromptId(trimmed);
  return { promptId: trimmed, ...(sessionId && { sessionId }) };
}

/** Prompts of a session's turns and of its subagents begin with the session's id. */
export function sessionIdFromPromptId(promptId: string | undefined): string | undefined {
  if (!promptId) return undefined;
  const end = promptId.indexOf(PROMPT_MARK);
  if (end > 0) return promptId.slice(0, end);
  if (UUID.test(promptId)) return promptId;
  const pieces = promptId.split('#');
  return pieces.length >= 3 && pieces[0] ? pieces[0] : undefined;
}

const UUID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;
