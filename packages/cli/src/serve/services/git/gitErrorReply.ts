import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { GitPullFailure, gitDetail, redactGitMessage } from '@tarn-code/core/git/gitMutations';
import type { Response } from 'express';

/** A request that git would refuse, or do something else for. */
export class GitRequestError extends Error {
  override readonly name = 'GitRequestError';
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

/** The user reads what git or a hook has said: only that tells what to do. */
export function sendGitError(response: Response, error: unknown, directory: string): void {
  if (error instanceof ServeError) throw error;
  const { status, code, message } = describeFailure(error, directory);
  // Texts that aren't known are the users' own, such as those of their hooks, and no fault of the daemon.
  response.status(status).json({ error: status < 500 ? code : message, message, code });
}

function describeFailure(error: unknown, directory: string) {
  if (error instanceof GitRequestError) {
    return { status: 400, code: error.code, message: error.message };
  }
  const message = redactGitMessage(gitDetail(error), directory);
  if (error instanceof GitPullFailure) return { status: 409, code: error.code, message };
  const known = KNOWN_TEXTS.find(([pattern]) => pattern.test(message));
  const [, status, code] = known ?? [undefined, 500, 'git_failed'];
  return { status, code, message };
}

/** The first one that fits. */
const KNOWN_TEXTS: ReadonlyArray<readonly [pattern: RegExp, status: number, code: string]> = [
  [/not a git repository|invalid reference/i, 404, 'not_a_git_repository'],
  [/dirty|uncommitted|would be overwritten/i, 409, 'dirty_working_tree'],
  [/already exists/i, 409, 'branch_already_exists'],
  [/nothing (?:added )?to commit|no changes added to commit/i, 400, 'nothing_to_commit'],
  [/detached HEAD/i, 409, 'detached_head'],
  [/no upstream|no tracking information/i, 400, 'no_upstream'],
];
