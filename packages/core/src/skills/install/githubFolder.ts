/** Fetches a skill from GitHub: one file, or a whole folder of a repository. */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, posix } from 'node:path';
import { Readable } from 'node:stream';
import { readTarFiles } from '../../extensions/archive/tar.ts';
import { fetchWithGit } from '../../git/fetchWithGit.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { readText } from '../../utils/json/members.ts';
import {
  createDispatcherFetch,
  getModelDispatcher,
  type RuntimeFetch,
} from '../../utils/network/dispatchers.ts';
import { readBoundedBody } from '../../utils/network/readBody.ts';
import { SKILL_FILE_NAME } from '../skillConfig.ts';
import {
  createTooLargeError,
  MAX_FILE_BYTES,
  MAX_SKILL_DOWNLOAD_BYTES,
  normalizeRelativePath,
  SKILL_FOLDER_LIMITS,
  type SkillFile,
  SkillInstallError,
} from './installRules.ts';
import { readSkillPackage } from './skillPackage.ts';

export interface GitHubOptions {
  proxyUrl?: string | undefined;
  /** For private repositories, and for more requests in an hour. */
  token?: string | undefined;
}

/** What an address means: a folder, or a file that is the whole skill. */
interface GitHubPlace {
  /**
   * The path is relative to the root of the repository, and a single dot stands for the root
   * itself. The ref is HEAD when the address names none.
   */
  owner: string;
  repo: string;
  ref: string;
  path: string;
  isFile: boolean;
}

const WEB = 'github.com';
const RAW = 'raw.githubusercontent.com';
const API = 'api.github.com';
const ARCHIVES = 'codeload.github.com';

/**
 * What a user may name is narrower than what a download may reach: the API and the archive host
 * are addressed by this code itself or by a redirect.
 */
const ALLOWED_SKILL_SOURCE_HOSTS: ReadonlySet<string> = new Set([WEB, RAW]);
const ALLOWED_FETCH_HOSTS: ReadonlySet<string> = new Set([WEB, RAW, API, ARCHIVES]);
const MAX_REDIRECTS = 5;

export async function downloadGitHubSkill(
  sourceUrl: string,
  { proxyUrl, token }: GitHubOptions = {},
): Promise<SkillFile[]> {
  assertAllowedSkillSourceUrl(sourceUrl);
  const send = createDispatcherFetch(() => getModelDispatcher(proxyUrl));
  const download = new SkillDownload(send, token);
  // Without a place, the address is fetched just as it was given; that is the case for the raw
  // host, which already serves plain files.
  const place = parseGitHubPlace(sourceUrl);
  if (place && !place.isFile) return await download.fetchFolder(place);
  const { owner, repo, ref, path = '' } = place ?? {};
  // The web page of a file is HTML, so its text has to come from the raw host. This address is
  // used only when there is a place.
  const rawUrl = `https://${RAW}/${owner}/${repo}/${ref}/${encodePath(path)}`;
  const content = await download.fetchBytes(place ? rawUrl : sourceUrl);
  // A single file becomes the manifest, whatever it was called in the repository.
  return [{ relativePath: SKILL_FILE_NAME, content }];
}

function assertAllowedSkillSourceUrl(sourceUrl: string): void {
  const refuse = (message: string) => new SkillInstallError('invalid_skill_source', message);
  if (!URL.canParse(sourceUrl)) throw refuse('Skill sourceUrl must be a valid URL');
  // The host includes a port other than the default one, so github.com:8443 is refused, while :443
  // is dropped by the URL parser and passes.
  const { protocol, host } = new URL(sourceUrl);
  if (protocol !== 'https:') throw refuse('Skill sourceUrl must be an HTTPS URL');
  if (ALLOWED_SKILL_SOURCE_HOSTS.has(host)) return;
  throw refuse(`Skill source host "${host}" is not allowed: only ${WEB} is supported`);
}

/** A repository, a folder of it, or a file; a `SKILL.md` stands for the folder around it. */
function parseGitHubPlace(sourceUrl: string): GitHubPlace | undefined {
  const { host, pathname } = new URL(sourceUrl);
  // For /o/r/tree/main/skills/a the kind is tree, the ref main and the path skills/a. Splitting
  // comes before decoding, so a branch written as feature%2Fx stays one segment and becomes
  // feature/x.
  const [owner, name, kind, ref = 'HEAD', ...segments] = pathname
    .split('/')
    .filter(Boolean)
    .map(decode);
  if (host !== WEB || !owner || !name) return undefined;
  const repo = name.replace(/\.git$/, '');
  const path = segments.join('/');
  if (kind === undefined) return { owner, repo, ref: 'HEAD', path: '.', isFile: false };
  if (kind === 'tree') return { owner, repo, ref, path: path || '.', isFile: false };
  // Other pages of a repository, and a blob without a path, name no place.
  if (kind !== 'blob' || !path) return undefined;
  // For blob/main/a/SKILL.md the folder is a; for a SKILL.md at the root, dirname gives the dot
  // that stands for the whole repository.
  return posix.basename(path) === SKILL_FILE_NAME
    ? { owner, repo, ref, path: posix.dirname(path), isFile: false }
    : { owner, repo, ref, path, isFile: true };
}

/** Everything that one skill costs counts together. */
class SkillDownload {
  private readonly send: RuntimeFetch;
  private readonly authorization: Record<string, string>;
  /**
   * One clock for the listing, the files and the archive together. It starts when the object is
   * made, not at each request; the git commands have limits of their own.
   */
  private readonly signal = AbortSignal.timeout(DOWNLOAD_LIMIT_MS);
  private bytesLeft = MAX_SKILL_DOWNLOAD_BYTES;
  private filesLeft = SKILL_FOLDER_LIMITS.maxEntries;

  constructor(send: RuntimeFetch, token: string | undefined) {
    this.send = send;
    // Sent with each request, also after a redirect, so the host check in fetchAllowed decides as
    // well who gets the token.
    this.authorization = token ? { Authorization: `Bearer ${token}` } : {};
  }

  async fetchBytes(url: string): Promise<Buffer> {
    const response = await this.fetchAllowed(url);
    if (!response.ok) throw githubRequestError(response.status, 'Skill file');
    // A declared size over the limit is refused before the body is read. The header may be
    // missing, which counts as 0 here, so readBody still limits what really arrives.
    if (Number(response.headers.get('content-length') ?? 0) > MAX_FILE_BYTES) {
      throw createTooLargeError('Skill file is too large');
    }
    return this.readBody(response, MAX_FILE_BYTES);
  }

  /**
   * The listing is refused to those who ask too often; archives are not. Git knows the logins of the user
   * for repositories that both hide.
   */
  async fetchFolder(place: GitHubPlace): Promise<SkillFile[]> {
    try {
      const files = await this.listFolder(place, place.path);
      // An empty listing is no result either, and goes on to the archive.
      if (files.length > 0) return files;
    } catch (error) {
      // Whatever went wrong leads on, even a limit that was hit: the archive is measured by its
      // own count.
      logger.warn('GitHub API directory listing failed, falling back to archive download:', error);
    }
    try {
      return await this.fetchArchive(place);
    } catch (error) {
      // Git is tried only when GitHub answered the archive request with an error status. An
      // archive that came but can't be unpacked, or a refused redirect, ends the download here.
      if (!(error instanceof SkillInstallError) || error.code !== 'github_skill_download_failed') {
        throw error;
      }
      logger.warn('GitHub archive download failed, falling back to git:', error);
      // The answer of the web says more than the failure of a git that may not even be there.
      return await downloadGitHubDirectoryWithGit(place).catch(() => {
        throw error;
      });
    }
  }

  /**
   * The folder is the path in the repository, the prefix the path inside the skill. Below
   * skills/a, the subfolder refs is listed as skills/a/refs with the prefix refs, so its files are
   * named refs/x.md.
   */
  private async listFolder(place: GitHubPlace, folder: string, prefix = ''): Promise<SkillFile[]> {
    const { owner, repo, ref } = place;
    const path = folder === '.' ? '' : encodePath(folder);
    const url = `https://${API}/repos/${owner}/${repo}/contents/${path}?ref=${encodeURIComponent(ref)}`;
    const response = await this.fetchAllowed(url, { Accept: 'application/vnd.github+json' });
    if (!response.ok) throw new Error(`Failed to list GitHub skill files (${response.status})`);
    // Listings count towards the bytes of the download, just like files.
    const items: unknown = JSON.parse((await this.readBody(response)).toString('utf8'));
    // For a path that is a file, the API answers with an object instead of a list.
    if (!Array.isArray(items)) {
      throw new Error('GitHub skill URL must point to a directory-backed SKILL.md file');
    }
    const files: SkillFile[] = [];
    for (const item of items.filter(isRecord)) {
      const name = readText(item, 'name') ?? '';
      const relativePath = posix.join(prefix, name);
      // Entries of other types, such as symbolic links and submodules, are passed over.
      if (item['type'] === 'dir') {
        files.push(...(await this.listFolder(place, posix.join(folder, name), relativePath)));
      } else if (item['type'] === 'file') {
        // Counted before the file is fetched, and shared by every level of the recursion, so many
        // small subfolders can't get past the limit.
        if (--this.filesLeft < 0) throw createTooLargeError('The skill has too many files');
        const content = await this.fetchBytes(readText(item, 'download_url') ?? '');
        files.push({ relativePath, content });
      }
    }
    return files;
  }

  private async fetchArchive({
    owner,
    repo,
    ref,
    path: folder,
  }: GitHubPlace): Promise<SkillFile[]> {
    const url = `https://${ARCHIVES}/${owner}/${repo}/tar.gz/${encodeURIComponent(ref)}`;
    const response = await this.fetchAllowed(url);
    if (!response.ok) throw githubRequestError(response.status, 'Skill archive');
    // Starts the count anew, so that what a failed listing has used up does not make the archive
    // too large.
    this.bytesLeft = MAX_SKILL_DOWNLOAD_BYTES;
    const archive = await this.readBody(response);
    // The slash at the end keeps skills/a from matching skills/ab as well.
    const start = folder === '.' ? '' : `${folder}/`;
    const select = (path: string) => {
      // The first folder of such an archive is named after the repository.
      const inner = path.slice(path.indexOf('/') + 1);
      // With the folder skills/a, the path r-main/skills/a/SKILL.md gives SKILL.md, and
      // r-main/README.md gives undefined.
      return inner.startsWith(start) ? inner.slice(start.length) : undefined;
    };
    const files = await readTarFiles(Readable.from([archive]), select, {
      limits: SKILL_FOLDER_LIMITS,
      signal: this.signal,
    }).catch(error => {
      throw new SkillInstallError('invalid_skill_package', getErrorMessage(error));
    });
    return files.map(({ path, content }) => ({ relativePath: path, content }));
  }

  /** Each step of a redirect is looked at: it could lead into the user's own network. */
  private async fetchAllowed(
    address: string,
    headers: Record<string, string> = {},
  ): Promise<Response> {
    let url = new URL(address);
    assertFetchHost(url);
    // Five redirects are followed, so there are six requests at most; a sixth redirect is refused.
    for (let redirects = 0; ; redirects++) {
      const response = await this.send(url.href, {
        headers: { 'User-Agent': 'tarn-code', ...this.authorization, ...headers },
        redirect: 'manual',
        signal: this.signal,
      });
      const location = response.headers.get('location');
      // A status in the 300s without a location can't be followed. It goes back to the caller, who
      // treats it as a failure because it is not ok.
      if (response.status < 300 || response.status > 399 || !location) return response;
      // The body of a redirect is not needed, and left unread it could hold on to the connection.
      await response.body?.cancel();
      if (redirects >= MAX_REDIRECTS) {
        throw refuseRedirect('Skill download exceeded the maximum number of redirects');
      }
      if (!URL.canParse(location, url)) {
        throw refuseRedirect('Skill download redirected to an invalid URL');
      }
      // A relative location is resolved against the address that sent it. The check has to come
      // after that and before the next request.
      url = new URL(location, url);
      assertFetchHost(url);
    }
  }

  private async readBody(response: Response, limit = this.bytesLeft): Promise<Buffer> {
    // The smaller of the two limits holds: with 1000 bytes left for the skill, a file may have
    // 1000, even if a single file may be larger.
    const content = await readBoundedBody(response, Math.min(limit, this.bytesLeft), () =>
      createTooLargeError('Skill download exceeds the maximum allowed size'),
    );
    this.bytesLeft -= content.length;
    return content;
  }
}

/** For repositories that only the logins of the user's git open. */
async function downloadGitHubDirectoryWithGit(place: GitHubPlace): Promise<SkillFile[]> {
  const { owner, repo, ref, path } = place;
  // These parts go into a git command. A ref can't begin with a dash, which git would read as an
  // option.
  if (!/^[\w.-]+$/.test(owner) || !/^[\w.-]+$/.test(repo) || !/^[\w.][\w./+-]*$/.test(ref)) {
    throw new SkillInstallError('invalid_skill_source', 'The address names no repository');
  }
  const directory = path === '.' ? undefined : normalizeRelativePath(path);
  const checkout = await mkdtemp(join(tmpdir(), 'tarn-skill-git-'));
  // Fetches one commit and leaves the file contents out at first, so that a small folder of a
  // large repository stays cheap.
  const clone = 'clone --quiet --depth 1 --filter=blob:none --sparse'.split(' ');
  // HEAD is not a name that --branch takes; without the option, git checks out the default branch.
  const branch = ref === 'HEAD' ? [] : ['--branch', ref];
  const address = `https://${WEB}/${owner}/${repo}.git`;
  try {
    await fetchWithGit(tmpdir(), [...clone, ...branch, '--', address, checkout], 60_000);
    // For the whole repository the sparse checkout is switched off; otherwise it widens to the one
    // folder. Git fetches the missing contents in this step, so it too needs the network and a
    // time limit.
    const sparse = directory ? ['set', '--cone', '--', directory] : ['disable'];
    await fetchWithGit(checkout, ['sparse-checkout', ...sparse], 30_000);
    // The await matters: without it, the finally block would delete the checkout while it is still
    // being read.
    return await readSkillPackage(join(checkout, directory ?? ''));
  } finally {
    await rm(checkout, { recursive: true, force: true });
  }
}

/**
 * A 404 stays a 404, and other statuses become 502: a 403 gets its text from the table and 502,
 * and a 500 reads GitHub request failed (HTTP 500).
 */
function githubRequestError(status: number, resource: string): SkillInstallError {
  return new SkillInstallError(
    'github_skill_download_failed',
    REQUEST_ERRORS[status]?.replace('<resource>', resource) ??
      `GitHub request failed (HTTP ${status})`,
    status === 404 ? 404 : 502,
  );
}

const REQUEST_ERRORS: Readonly<Record<number, string>> = {
  401: 'GitHub authentication failed; check GH_TOKEN or GITHUB_TOKEN',
  403: 'GitHub access was denied; the repository may be private or API rate-limited',
  404: 'GitHub <resource> was not found; check the repository URL, branch, and path',
  429: 'GitHub API rate limit exceeded; try again later or configure GH_TOKEN',
};

/**
 * The code is not the one for a failed download, so fetchFolder does not answer a refused redirect
 * of the archive by trying git.
 */
function refuseRedirect(message: string): SkillInstallError {
  return new SkillInstallError('invalid_skill_source', message);
}

const DOWNLOAD_LIMIT_MS = 120_000;

function assertFetchHost({ protocol, host }: URL): void {
  if (protocol === 'https:' && ALLOWED_FETCH_HOSTS.has(host)) return;
  throw refuseRedirect('Skill download redirected to a disallowed host');
}

/**
 * Encodes each segment by itself, so that the slashes remain: a b/c#d becomes a%20b/c%23d.
 */
function encodePath(path: string): string {
  return path.split('/').map(encodeURIComponent).join('/');
}

function decode(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    // A broken escape such as %zz makes decodeURIComponent throw; the segment is then used as it
    // stands.
    return segment;
  }
}

const logger = createDebugLogger('ACP');
