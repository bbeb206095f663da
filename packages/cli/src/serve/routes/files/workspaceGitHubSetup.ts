/*
 * Runs the GitHub setup in the workspace directory, publishes the outcome as a workspace event and
 * returns the same data to the caller. The directory is checked before anything is changed, and
 * the setup itself runs inside `changeRepository`. Results and known failures are redacted before
 * they leave; an unexpected error goes to the log, and the client gets a general message.
 */
import { lstat } from 'node:fs/promises';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { WORKSPACE_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { redactGitMessage } from '@tarn-code/core/git/gitMutations';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { loadSettings } from '../../../config/settings/settingsLoader.ts';
import {
  SetupGithubError,
  type SetupGithubResult,
  setupGithub,
} from '../../../githubSetup/setupGithub.ts';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { changeRepository } from '../../services/git/repositoryChanges.ts';
import { onWorkspace } from '../onWorkspace.ts';

/** Brings the workflows into the repository by which the agent works on GitHub. */
export function registerWorkspaceGitHubSetup(routes: ServeRoutes): void {
  const options = { isStrict: true, needsTrust: true };
  const { log } = routes.daemon;
  onWorkspace(routes, 'post', '/github/setup', options, async ({ runtime, clientId }) => {
    const { workspaceCwd: directory, env, bridge } = runtime;
    try {
      await assertDirectoryWithoutSymlink(directory, 'Workspace');
      const proxy = resolveSetupGithubProxy(directory, env);
      const result = await changeRepository(directory, 'GitHub setup', () =>
        setupGithub({ directory, proxy }),
      );
      // Redacted once, before both uses, so that the event and the reply carry the same data.
      const data = sanitizeSetupGithubResult(result, directory);
      // Without a client id this is `false`, and spreading `false` adds no field to the event.
      const originator = clientId !== undefined && { originatorClientId: clientId };
      bridge.publishWorkspaceEvent({
        type: WORKSPACE_EVENTS.githubSetupCompleted,
        data,
        ...originator,
      });
      return data;
    } catch (error) {
      throw toServeError(error, directory, line => log.error(line));
    }
  });
}

/** The user's own settings, then what other programs use. */
export function resolveSetupGithubProxy(
  workspaceCwd: string,
  env: NodeJS.ProcessEnv,
): string | undefined {
  const options = { skipLoadEnvironment: true, workspaceTrusted: true };
  const { proxy } = loadSettings(workspaceCwd, options).merged;
  const names = ['HTTPS_PROXY', 'https_proxy', 'HTTP_PROXY', 'http_proxy'];
  // Empty values are skipped, so `HTTPS_PROXY=""` does not hide the names after it. With
  // `HTTP_PROXY=a` and `https_proxy=b` the result is `b`, because both HTTPS names come first.
  return proxy || names.map(name => env[name]).find(Boolean);
}

/** Failures may name places on this machine. */
export function sanitizeSetupGithubResult<Result extends Partial<SetupGithubResult>>(
  { workflows, gitignore, ...result }: Result,
  workspaceCwd: string,
) {
  const clean = <Part extends object>(part: Part): Part =>
    'error' in part ? { ...part, error: redactGitMessage(String(part.error), workspaceCwd) } : part;
  // Parts that are absent stay absent, because the partial result of a failed setup passes through
  // here too.
  return {
    ...result,
    ...(workflows && { workflows: workflows.map(clean) }),
    ...(gitignore && { gitignore: clean(gitignore) }),
  };
}

async function assertDirectoryWithoutSymlink(path: string, label: string): Promise<void> {
  // `lstat` looks at the entry itself; `stat` would follow a link and report its target. A missing
  // directory makes it throw an error that is no `SetupGithubError`, so the client gets the
  // general 500.
  const status = await lstat(path);
  const refuse = (what: string) =>
    new SetupGithubError('github_setup_invalid_workspace', `${label} must ${what}.`, 400);
  if (status.isSymbolicLink()) throw refuse('not be a symlink');
  if (!status.isDirectory()) throw refuse('be a directory');
}

function toServeError(
  error: unknown,
  workspaceCwd: string,
  logError: (line: string) => void,
): ServeError {
  // Such an error already has its status and code, so it goes on unchanged.
  if (error instanceof ServeError) return error;
  if (!(error instanceof SetupGithubError)) {
    // The full message is kept for the log; the reply names nothing of it.
    logError(`[setup-github] unexpected error: ${getErrorMessage(error)}`);
    const message = 'An internal error occurred during GitHub setup.';
    return new ServeError(message, {
      status: 500,
      code: 'github_setup_failed',
      fields: { status: 500 },
    });
  }
  const { code, status, partial, partialResult } = error;
  // With `partial` set but no partial result, the client gets `result: null`. Without `partial`,
  // neither field is sent.
  const result = partialResult ? sanitizeSetupGithubResult(partialResult, workspaceCwd) : null;
  return new ServeError(redactGitMessage(error.message, workspaceCwd), {
    status,
    code,
    fields: { status, ...(partial && { partial, result }) },
  });
}
