/** What the address of a remote says about the repository behind it. */

/** The page of a repository in the web. Never with a user name or a password. */
export function normalizeRemoteToWebUrl(remote: string): string | undefined {
  const text = remote.trim();
  if (text === '') return undefined;
  const ofSsh = /^ssh:\/\//i.test(text)
    ? text.replace(/^ssh/i, 'https')
    : /^[a-z][a-z\d+.-]*:\/\//i.test(text)
      ? undefined
      : readScpForm(text);
  if (ofSsh === null) return undefined;
  const url = parseUrl(ofSsh ?? text);
  if (!url || !/^https?:$/.test(url.protocol)) return undefined;
  const path = url.pathname.replace(/\.git\/?$/, '');
  if (path === '' || path === '/') return undefined;
  // Where only port 443 is open, GitHub is reached by a host of its own.
  const host = ofSsh === undefined ? url.host : url.hostname.replace(/^ssh\./, '');
  return `${url.protocol}//${host}${path}`.replace(/\/$/, '');
}

/** `git@host:team/app`. Null for anything else, such as the path `C:/work`. */
function readScpForm(text: string): string | null {
  const match = /^(?:[^@\s/]+@)?([^:\s/]+):(.+)$/s.exec(text);
  if (!match?.[1] || match[1].length === 1) return null;
  return `https://${match[1]}/${match[2]?.replace(/^\//, '')}`;
}

/** `host/owner/repo` in lower case. */
export function repoKeyFromWebUrl(webUrl: string): string | undefined {
  const url = parseUrl(webUrl);
  if (!url || !/^https?:$/.test(url.protocol)) return undefined;
  const [owner, repo] = url.pathname.split('/').filter(Boolean);
  if (!owner || !repo) return undefined;
  return [url.hostname.replace(/^www\./i, ''), owner, repo].join('/').toLowerCase();
}

export interface RemoteIdentity {
  host: string;
  owner: string;
  repo: string;
  /** All parts of the path: groups can lie in groups. */
  groupPath: string;
}

export function parseRemoteUrl(remote: string): RemoteIdentity | null {
  const text = remote.trim();
  let host: string;
  let path: string;
  if (text.includes('://')) {
    const url = parseUrl(text);
    if (!url) return null;
    [host, path] = [url.hostname, url.pathname];
  } else {
    const colon = text.indexOf(':');
    const slash = text.indexOf('/');
    if (colon < 0 || slash < 0 || colon > slash) return null;
    host = text.slice(0, colon);
    host = host.slice(host.lastIndexOf('@') + 1);
    path = text.slice(colon + 1);
  }
  const segments = splitGroupPath(path);
  const [owner, repo] = segments.slice(-2);
  if (!host || !owner || !repo) return null;
  return { host: host.toLowerCase(), owner, repo, groupPath: segments.join('/') };
}

/** One rule for every part of a path that is compared. */
function normalizeSegment(segment: string): string {
  return segment
    .trim()
    .replace(/\.git$/i, '')
    .toLowerCase();
}

function splitGroupPath(path: string): string[] {
  return path
    .split('/')
    .filter(part => part.trim() !== '')
    .map(normalizeSegment);
}

function parseUrl(text: string): URL | undefined {
  return URL.canParse(text) ? new URL(text) : undefined;
}
