/** Calls GitHub's command-line tool for the steps of a review. */
import { gitEnv } from '@tarn-code/core/git/gitRunner';
import { execPlatformTool, readToolText } from '@tarn-code/core/git/platforms/platformTool';
import { sleepSync } from '@tarn-code/core/utils/async/sleepSync';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';

export interface GhOptions {
  /** `bytes` gives a text with one character for each byte, so nothing of a foreign encoding is lost. */
  mode?: 'default' | 'bytes';
  input?: string;
}

export function execGhWithRetry(
  ghArguments: readonly string[],
  { mode = 'default', input }: GhOptions = {},
): string {
  const output = execPlatformTool('gh', ghArguments, {
    env: ghEnv(),
    timeoutMs: GH_TIMEOUT_MS,
    retriesTransientErrors: true,
    ...(input !== undefined && { input }),
  });
  return mode === 'bytes' ? output.toString('latin1') : readToolText(output);
}

/** For what must not happen twice: a call that was taken may be answered with an error. */
export function execGhOnce(ghArguments: readonly string[], input: string): string {
  const options = { env: ghEnv(), timeoutMs: GH_WRITE_TIMEOUT_MS, retriesTransientErrors: false };
  return readToolText(execPlatformTool('gh', ghArguments, { ...options, input }));
}

/** For an installation of GitHub with a host of its own. */
export function setGhHost(host: string | undefined): void {
  ghHost = host;
}

export function getGhHost(): string | undefined {
  return ghHost;
}

let ghHost: string | undefined;

function ghEnv(): NodeJS.ProcessEnv {
  const env = { ...gitEnv(), GH_PROMPT_DISABLED: '1' };
  if (!ghHost) return env;
  // `gh` hands these to any host that it is told to ask, and a stranger's repository may name one.
  const isOwn = isUsualHost(ghHost, env);
  const foreign = isOwn ? {} : Object.fromEntries(KEYS_FOR_ANY_HOST.map(it => [it, undefined]));
  return { ...env, ...foreign, GH_HOST: ghHost };
}

/** The one that the user's own environment names, or that of GitHub itself. */
function isUsualHost(host: string, env: NodeJS.ProcessEnv): boolean {
  const server = env['GITHUB_SERVER_URL'];
  const serverHost = server && URL.canParse(server) ? new URL(server).host : undefined;
  return ['github.com', env['GH_HOST'], serverHost].includes(host.toLowerCase());
}

const KEYS_FOR_ANY_HOST = [
  'GH_TOKEN',
  'GITHUB_TOKEN',
  'GH_ENTERPRISE_TOKEN',
  'GITHUB_ENTERPRISE_TOKEN',
];

/** The values of an output with one JSON value on each line. */
export function parseNdjson(output: string, strict = true): unknown[] {
  return output.split('\n').flatMap(line => {
    if (line.trim() === '') return [];
    try {
      return [JSON.parse(line)];
    } catch (error) {
      if (strict) throw error;
      return [];
    }
  });
}

export function ensureAuthenticated(): void {
  // Being logged in elsewhere does not count: a stranger's repository may name a server of his own.
  const command = ['auth', 'status', ...(ghHost ? ['--hostname', ghHost] : [])];
  for (const isLast of [false, true]) {
    try {
      const options = { env: ghEnv(), timeoutMs: GH_TIMEOUT_MS, retriesTransientErrors: false };
      execPlatformTool('gh', command, options);
      return;
    } catch (error) {
      if (hasErrorCode(error, 'ETIMEDOUT')) throw error;
      if (isLast || hasErrorCode(error, 'ENOENT')) {
        throw new Error('gh CLI is not authenticated. Run `gh auth login` and retry.');
      }
      // The tool looks at its keys on the disk, and another one may write there.
      sleepSync(AUTH_RETRY_MS);
    }
  }
}

const GH_TIMEOUT_MS = 30_000;
const GH_WRITE_TIMEOUT_MS = 120_000;
const AUTH_RETRY_MS = 2_000;
