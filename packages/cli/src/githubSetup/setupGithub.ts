/** Puts workflows into a repository by which the agent triages issues and reviews pull requests. */
import { lstat, mkdir, readFile, realpath, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { findGitRoot } from '@tarn-code/core/git/gitFolders';
import { startGit } from '@tarn-code/core/git/gitRunner';
import {
  GITHUB_HOST,
  getActionRepository,
  getGithubApiUrl,
} from '@tarn-code/core/git/platforms/platformHosts';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { readText } from '@tarn-code/core/utils/json/members';
import {
  createDispatcherFetch,
  getModelDispatcher,
} from '@tarn-code/core/utils/network/dispatchers';
import { readBoundedBody } from '@tarn-code/core/utils/network/readBody';
import { redactUrlCredentials } from '@tarn-code/core/utils/network/redactUrl';
import { quoteForShell } from '@tarn-code/core/utils/process/processRunner';
import { type GitignoreUpdate, updateGitignore } from './gitignoreEntries.ts';

export interface SetupGithubResult {
  releaseTag: string;
  readmeUrl: string;
  /** Where the key for the workflows is entered. */
  secretsUrl?: string;
  workflows: Array<{ path: string; error?: string }>;
  gitignore: GitignoreUpdate;
  warnings: string[];
}

export interface SetupGithubOptions {
  directory?: string;
  proxy?: string | undefined;
  abortSignal?: AbortSignal;
}

export class SetupGithubError extends Error {
  override readonly name = 'SetupGithubError';
  readonly code: string;
  /** For an answer over HTTP. */
  readonly status: number;
  readonly partial: boolean;
  readonly partialResult: Partial<SetupGithubResult> | undefined;

  constructor(
    code: string,
    message: string,
    status: number,
    partialResult?: Partial<SetupGithubResult>,
  ) {
    super(message);
    this.code = code;
    this.status = status;
    this.partial = partialResult !== undefined;
    this.partialResult = partialResult;
  }
}

/** In the maker's repository. The last one starts the other two. */
export const GITHUB_WORKFLOW_PATHS = [
  'workflows/tarn-issue-triage.yml',
  'workflows/tarn-pr-review.yml',
  'workflows/tarn-dispatch.yml',
] as const;

export async function setupGithub({
  directory = process.cwd(),
  proxy,
  abortSignal,
}: SetupGithubOptions = {}): Promise<SetupGithubResult> {
  const root = findGitRoot(directory);
  if (root === undefined) {
    const message = `${directory} is in no git repository.`;
    throw new SetupGithubError('github_setup_no_repository', message, 400);
  }
  const remote = (await startGit(root, ['remote', 'get-url', 'origin']).catch(() => '')).trim();
  const { owner, repo } = parseGitHubRepoInfo(remote);
  const releaseTag = await getLatestActionReleaseTag(proxy, abortSignal);
  const warnings: string[] = [];
  const workflows: SetupGithubResult['workflows'] = [];
  for (const source of GITHUB_WORKFLOW_PATHS) {
    const path = `.github/workflows/${basename(source)}`;
    try {
      const text = await download(source, releaseTag, proxy, abortSignal);
      const isKept = await writeWorkflow(root, basename(source), text);
      if (isKept) warnings.push(`${path} is there already and differs, so it was kept.`);
      workflows.push({ path });
    } catch (error) {
      abortSignal?.throwIfAborted();
      workflows.push({ path, error: getErrorMessage(error) });
    }
  }
  const failure = workflows.find(({ error }) => error !== undefined);
  if (failure && workflows.every(({ error }) => error !== undefined)) {
    const message = `No workflow could be set up: ${failure.error}`;
    throw new SetupGithubError('github_setup_no_workflow', message, 502, { releaseTag, workflows });
  }
  return {
    releaseTag,
    workflows,
    warnings,
    gitignore: await updateGitignore(root),
    readmeUrl: `https://${GITHUB_HOST}/${getActionRepository()}/blob/${releaseTag}/README.md#quick-start`,
    secretsUrl: `https://${GITHUB_HOST}/${owner}/${repo}/settings/secrets/actions`,
  };
}

/** Shell commands that show the pages with the remaining steps. */
export function getOpenUrlsCommands(
  { readmeUrl, secretsUrl }: Pick<SetupGithubResult, 'readmeUrl' | 'secretsUrl'>,
  platform: NodeJS.Platform = process.platform,
): string[] {
  const opener = OPENERS[platform] ?? 'xdg-open';
  return [readmeUrl, ...(secretsUrl ? [secretsUrl] : [])].map(
    url => `${opener} ${quoteForShell(url)}`,
  );
}

const OPENERS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'open',
  win32: 'explorer',
  android: 'termux-open-url',
};

export function parseGitHubRepoInfo(remoteUrl: string): { owner: string; repo: string } {
  const failure = new SetupGithubError(
    'github_setup_no_remote',
    `Owner & repo could not be extracted from remote URL: ${redactUrlCredentials(remoteUrl)}`,
    400,
  );
  const prefix = `git@${GITHUB_HOST}:`;
  const text = remoteUrl.startsWith(prefix) ? remoteUrl.slice(prefix.length) : remoteUrl;
  const base = `https://${GITHUB_HOST}`;
  if (text === '' || text.startsWith('git@') || !URL.canParse(text, base)) throw failure;
  const { hostname, pathname } = new URL(text, base);
  const [owner, repo, ...rest] = pathname.split('/').filter(Boolean);
  if (hostname !== GITHUB_HOST || !owner || !repo || rest.length > 0) throw failure;
  return { owner, repo: repo.replace(/\.git$/, '') };
}

export async function getLatestActionReleaseTag(
  proxy?: string,
  signal?: AbortSignal,
): Promise<string> {
  try {
    const response = await askGithub(
      '/releases/latest',
      'application/vnd.github+json',
      proxy,
      signal,
    );
    const tag = readText(await response.json(), 'tag_name');
    if (!tag) throw new Error('Response did not include tag_name field');
    return tag;
  } catch (error) {
    signal?.throwIfAborted();
    log.debug('Failed to determine latest tarn-code-action release:', error);
    const message = 'Unable to determine the latest tarn-code-action release on GitHub.';
    throw new SetupGithubError('github_setup_no_release', message, 502);
  }
}

async function download(
  source: string,
  tag: string,
  proxy: string | undefined,
  signal: AbortSignal | undefined,
): Promise<string> {
  const path = `/contents/${source}?ref=${encodeURIComponent(tag)}`;
  const response = await askGithub(path, 'application/vnd.github.raw+json', proxy, signal);
  return readResponseTextWithLimit(response, source);
}

async function askGithub(
  path: string,
  accept: string,
  proxy: string | undefined,
  signal: AbortSignal | undefined,
): Promise<Response> {
  const fetch = createDispatcherFetch(() => getModelDispatcher(proxy));
  const limit = AbortSignal.timeout(REQUEST_TIMEOUT_MS);
  const response = await fetch(`${getGithubApiUrl()}/repos/${getActionRepository()}${path}`, {
    headers: {
      Accept: accept,
      'Content-Type': 'application/json',
      'X-GitHub-Api-Version': '2022-11-28',
    },
    signal: signal ? AbortSignal.any([signal, limit]) : limit,
  });
  if (response.ok) return response;
  await response.body?.cancel().catch(() => {});
  throw new Error(`Invalid response code: ${response.status} - ${response.statusText}`);
}

const REQUEST_TIMEOUT_MS = 30_000;

/** Fails as soon as it is clear that the text is too long. */
export async function readResponseTextWithLimit(
  response: Response,
  sourcePath: string,
): Promise<string> {
  const tooLong = () =>
    new Error(`${sourcePath} exceeds download limit of ${MAX_WORKFLOW_DOWNLOAD_BYTES} bytes`);
  return (await readBoundedBody(response, MAX_WORKFLOW_DOWNLOAD_BYTES, tooLong)).toString('utf8');
}

export const MAX_WORKFLOW_DOWNLOAD_BYTES = 1_024 * 1_024;

/** True when another file stands there, which stays. Never writes through a link to elsewhere. */
async function writeWorkflow(root: string, name: string, text: string): Promise<boolean> {
  const folder = join(root, '.github', 'workflows');
  await mkdir(folder, { recursive: true });
  if ((await realpath(folder)) !== join(await realpath(root), '.github', 'workflows')) {
    throw new Error('.github/workflows leads to another folder.');
  }
  const file = join(folder, name);
  try {
    await writeFile(file, text, { flag: 'wx' });
    return false;
  } catch (error) {
    if (!hasErrorCode(error, 'EEXIST')) throw error;
    return !(await lstat(file)).isFile() || (await readFile(file, 'utf8')) !== text;
  }
}

const log = createDebugLogger('GITHUB_SETUP');
