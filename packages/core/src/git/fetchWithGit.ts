/** Git that talks with servers of strangers. */
import { devNull } from 'node:os';
import { scrubChildEnvironment } from '../runtime/envKeys.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import { readText } from '../utils/json/members.ts';
import { redactUrlCredentials } from '../utils/network/redactUrl.ts';
import { GIT_WORK_TIMEOUT_MS, startGit } from './gitRunner.ts';

/** Nothing that is fetched may start a program here, or bring in files of this machine. */
export async function fetchWithGit(
  folder: string,
  gitArguments: readonly string[],
  timeoutMs = GIT_WORK_TIMEOUT_MS,
): Promise<string> {
  const settings = [
    'protocol.file.allow=never',
    'protocol.ext.allow=never',
    `core.hooksPath=${devNull}`,
    'submodule.recurse=false',
    'fetch.recurseSubmodules=no',
    ...(process.env['GITHUB_TOKEN'] ? GITHUB_CREDENTIAL : []),
  ].flatMap(setting => ['-c', setting]);
  try {
    return await startGit(folder, [...settings, ...gitArguments], {
      env: scrubChildEnvironment(process.env),
      timeoutMs,
    });
  } catch (error) {
    const said = readText(error, 'stderr')?.trim() || getErrorMessage(error);
    throw new Error(redactUrlCredentials(`git ${gitArguments[0]} failed: ${said}`));
  }
}

/**
 * For private repositories: git asks for the token when GitHub wants to know who is there. It stands in
 * no list of processes, and the user's own helpers are left out, since they would store it for good.
 */
export const GITHUB_CREDENTIAL: readonly string[] = [
  'credential.https://github.com.helper=',
  'credential.https://github.com.helper=!f() { test "$1" = get && printf "username=%s\\npassword=\\n" "$GITHUB_TOKEN"; }; f',
];
