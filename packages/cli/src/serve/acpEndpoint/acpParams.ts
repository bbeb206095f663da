/*
 * Turns the untyped parameters of a client's message into typed values, or throws an error whose
 * text names the faulty field. Most of the functions stand alone and keep no state. The parser of
 * permission answers is more lenient than the others: a bad outcome throws, while bad extra
 * answers are logged and left out, so that the user's decision still counts.
 */
import {
  MAX_WORKSPACE_PATH_LENGTH,
  WorkspaceMismatchError,
} from '@tarn-code/acp-bridge/errors/serveErrors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { RequestError } from '../http/requestParsing.ts';
import { findByPath, isPortableAbsolutePath } from '../workspaces/workspaceResolvers.ts';

export type AcpParams = Readonly<Record<string, unknown>>;

/** An editor names the folder that it has open. It has to be the workspace: agents work nowhere else. */
export function parseSessionWorkspaceCwd(params: AcpParams, boundWorkspace: string): string {
  const { cwd } = params;
  if (cwd === undefined) return boundWorkspace;
  if (typeof cwd !== 'string') {
    throw new RequestError('`cwd` must be a string absolute path when provided');
  }
  // The length is checked before the path is looked at or compared, so an overlong text goes no
  // further.
  if (cwd.length > MAX_WORKSPACE_PATH_LENGTH) {
    throw new RequestError(`\`cwd\` exceeds the ${MAX_WORKSPACE_PATH_LENGTH}-character limit`);
  }
  if (!isPortableAbsolutePath(cwd)) {
    throw new RequestError('`cwd` must be an absolute path when provided');
  }
  // Returns the workspace's own spelling of the path, not the client's, so that later comparisons
  // see one form.
  if (findByPath([{ workspaceCwd: boundWorkspace }], cwd)) return boundWorkspace;
  throw new WorkspaceMismatchError(boundWorkspace, cwd);
}

export function requireSessionId(params: AcpParams): string {
  const sessionId = params['sessionId'];
  if (typeof sessionId === 'string' && sessionId) return sessionId;
  throw new RequestError('`sessionId` is required and must be a non-empty string');
}

/** Each once, in the order in which they were given. */
export function parseSessionIds(params: AcpParams): string[] {
  const ids = params['sessionIds'];
  // Between 1 and 100 entries, counted with duplicates. The Set then keeps the first place of
  // each: a, b, a becomes a, b.
  const isList = Array.isArray(ids) && ids.length > 0 && ids.length <= MAX_SESSION_IDS;
  if (isList && ids.every(id => typeof id === 'string')) return [...new Set<string>(ids)];
  throw new RequestError('`sessionIds` must be non-empty string array (max 100)');
}

export interface PermissionVote {
  outcome: { outcome: 'cancelled' } | { outcome: 'selected'; optionId: string };
  answers?: Record<string, string>;
  expectedPlanExecutionMode?: string;
}

/** Keeps of the client's answer what the agent may learn. */
export function parsePermissionResponse(
  response: unknown,
  log: (line: string) => void,
): PermissionVote {
  const given = readMember(response, 'outcome');
  const kind = readText(given, 'outcome');
  const optionId = readText(given, 'optionId');
  // Libraries of editors pass on what they know of an answer, and `_meta`.
  const meta = readMember(response, '_meta');
  // What stands directly in the answer wins over `_meta`, which is read where the direct value is
  // null or undefined.
  const answers = readMember(response, 'answers') ?? readMember(meta, 'answers');
  const mode = readText(response, MODE_KEY) ?? readText(meta, MODE_KEY);
  // A selection without an option id is refused and not read as a cancellation. A cancellation may
  // carry an option id, which is then dropped.
  if (kind !== 'cancelled' && (kind !== 'selected' || !optionId)) {
    throw new RequestError('`outcome` must be "cancelled", or "selected" with an `optionId`');
  }
  const areTexts =
    isRecord(answers) && Object.values(answers).every(answer => typeof answer === 'string');
  // Missing answers are normal and cause no log line. Invalid ones do, and the vote is returned
  // without them.
  if (answers !== undefined && !areTexts) {
    log(
      '/acp session/permission dropping invalid `answers` (expected an object map of string values)',
    );
  }
  return {
    outcome:
      kind === 'selected' && optionId
        ? { outcome: 'selected', optionId }
        : { outcome: 'cancelled' },
    ...(areTexts && { answers: answers as Record<string, string> }),
    ...(mode !== undefined && { [MODE_KEY]: mode }),
  };
}

export function parseChoice<Choice extends string>(
  params: AcpParams,
  name: string,
  choices: readonly Choice[],
): Choice {
  // Returns the element of the list instead of the parameter, which gives it the type Choice
  // without a cast.
  const choice = choices.find(each => each === params[name]);
  if (choice) return choice;
  const quoted = choices.map(each => JSON.stringify(each));
  // Taking the last one off lets the message read as a sentence: a, b and c give `"a", "b", or
  // "c"`.
  const last = quoted.pop();
  throw new RequestError(`\`${name}\` must be ${quoted.join(', ')}, or ${last}`);
}

/**
 * Numbers are accepted too and become text, so 0 gives "0". Missing, null and empty values are
 * refused.
 */
export function requireTaskId(params: AcpParams): string {
  const taskId = String(params['taskId'] ?? '');
  if (taskId) return taskId;
  throw new RequestError('`taskId` is required');
}

const MAX_SESSION_IDS = 100;
const MODE_KEY = 'expectedPlanExecutionMode';
