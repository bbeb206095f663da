/** Where the code platforms are. An installation with servers of its own names them by variables. */
export const GITHUB_HOST = 'github.com';

/** Without a slash at the end. */
export function getGithubApiUrl(env: NodeJS.ProcessEnv = process.env): string {
  return (env['TARN_GITHUB_API_URL'] || 'https://api.github.com').replace(/(?<!\/)\/+$/, '');
}

export function isDovaCanonicalHost(host: string, env: NodeJS.ProcessEnv = process.env): boolean {
  const hosts = (env['TARN_DOVA_HOSTS'] || 'dova.invalid').split(',');
  return hosts.some(each => each.trim().toLowerCase() === host.toLowerCase());
}

export const DOVX_DOWNLOAD_URL = 'https://dova.invalid/dovx';

/** The maker's repository with the workflows for projects on GitHub. */
export function getActionRepository(env: NodeJS.ProcessEnv = process.env): string {
  return env['TARN_GITHUB_ACTION_REPOSITORY'] || 'tarn-code/tarn-code-action';
}
