/** Fetches a skill from GitHub: one file, or the whole folder around a SKILL.md. */
import { posix } from 'node:path';
import { Readable } from 'node:stream';
import { readTarFiles } from '@tarn-code/core/extensions/archive/tar';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import {
  MAX_SKILL_DOWNLOAD_BYTES,
  SKILL_FOLDER_LIMITS,
} from '@tarn-code/core/skills/skillInstallRules';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';
import {
  createDispatcherFetch,
  getModelDispatcher,
  type RuntimeFetch,
} from '@tarn-code/core/utils/network/dispatchers';
import { readBoundedBody } from '@tarn-code/core/utils/network/readBody';
import { invalidParams } from '../requestErrors.ts';

export interface SkillFile {
  /** From the folder of the skill. */
  relativePath: string;
  content: Buffer;
}

export interface DownloadedSkill {
  skillContent: string;
  files: SkillFile[];
}

interface BlobUrl {
  owner: string;
  repo: string;
  ref: string;
  filePath: string;
}

const WEB = 'github.com';
const RAW = 'raw.githubusercontent.com';
const API = 'api.github.com';
const ARCHIVES = 'codeload.github.com';

/**
 * A caller may name the website or the raw host. The API and archive hosts in the wider list below
 * are for addresses built here, for download links out of a listing and for redirects.
 */
const ALLOWED_SKILL_SOURCE_HOSTS: ReadonlySet<string> = new Set([WEB, RAW]);
const ALLOWED_FETCH_HOSTS: ReadonlySet<string> = new Set([WEB, RAW, API, ARCHIVES]);
const SKILL_FILE = 'SKILL.md';
const MAX_REDIRECTS = 5;

/**
 * The address decides the way taken. A blob page of a SKILL.md brings its whole folder through
 * fetchFolder, another blob page is fetched from the raw host, and an address that is no blob page
 * is fetched as given. In the last two cases the one file is stored as SKILL.md, whatever it was
 * called. Each call makes its own SkillDownload, so deadline and budgets start afresh.
 */
export async function downloadSkill(
  sourceUrl: string,
  proxyUrl: string | undefined,
): Promise<DownloadedSkill> {
  assertAllowedSkillSourceUrl(sourceUrl);
  const download = new SkillDownload(createDispatcherFetch(() => getModelDispatcher(proxyUrl)));
  const blob = parseGitHubBlobSkillUrl(sourceUrl);
  if (!blob || posix.basename(blob.filePath) !== SKILL_FILE) {
    const { owner, repo, ref, filePath } = blob ?? {};
    const rawUrl = `https://${RAW}/${owner}/${repo}/${ref}/${encodePath(filePath ?? '')}`;
    const content = await download.fetchBytes(blob ? rawUrl : sourceUrl);
    const files = [{ relativePath: SKILL_FILE, content }];
    return { skillContent: content.toString('utf8'), files };
  }
  const files = await download.fetchFolder(blob, posix.dirname(blob.filePath));
  const skill = files.find(({ relativePath }) => relativePath === SKILL_FILE);
  if (!skill) throw invalidParams('GitHub skill directory does not contain SKILL.md');
  return { skillContent: skill.content.toString('utf8'), files };
}

export function assertAllowedSkillSourceUrl(sourceUrl: string): void {
  if (!URL.canParse(sourceUrl)) throw invalidParams('Skill sourceUrl must be a valid URL');
  // `host` keeps a port that is not the default: an address with :8443 is refused, while :443 is
  // dropped by the URL parser and passes.
  const { protocol, host } = new URL(sourceUrl);
  if (protocol !== 'https:') throw invalidParams('Skill sourceUrl must be an HTTPS URL');
  if (ALLOWED_SKILL_SOURCE_HOSTS.has(host)) return;
  throw invalidParams(`Skill source host "${host}" is not allowed: only ${WEB} is supported`);
}

export function parseGitHubBlobSkillUrl(sourceUrl: string): BlobUrl | undefined {
  const { host, pathname } = new URL(sourceUrl);
  // Splitting comes before decoding, so an encoded slash stays inside its segment. For example,
  // /o/r/blob/main/my%20skills/pdf/SKILL.md gives the ref "main" and the filePath "my
  // skills/pdf/SKILL.md". The path comes out decoded and must be encoded again before it goes into
  // a new address.
  const [owner, repo, kind, ref, ...path] = pathname.split('/').filter(Boolean).map(decode);
  if (host !== WEB || kind !== 'blob' || !owner || !repo || !ref || path.length === 0) {
    return undefined;
  }
  return { owner, repo, ref, filePath: path.join('/') };
}

/** Everything that one skill costs counts together. */
class SkillDownload {
  private readonly send: RuntimeFetch;
  /**
   * The clock starts when the object is made. Listing, files, redirects and unpacking share this
   * one deadline, so a fallback to the archive gets only the time that is left.
   */
  private readonly signal = AbortSignal.timeout(DOWNLOAD_LIMIT_MS);
  private bytesLeft = MAX_SKILL_DOWNLOAD_BYTES;
  private filesLeft = SKILL_FOLDER_LIMITS.maxEntries;

  constructor(send: RuntimeFetch) {
    this.send = send;
  }

  async fetchBytes(url: string): Promise<Buffer> {
    const response = await this.fetchAllowed(url);
    if (!response.ok) throw invalidParams(`Failed to download skill (${response.status})`);
    return this.readBody(response);
  }

  /** The listing is refused to whoever asks too often. Archives are not. */
  async fetchFolder(blob: BlobUrl, folder: string): Promise<SkillFile[]> {
    // Whatever fails in the listing, even a single file of it, drops the files fetched so far and
    // leads to the archive. An empty listing does the same.
    try {
      const files = await this.listFolder(blob, folder);
      if (files.length > 0) return files;
    } catch (error) {
      logger.warn('GitHub API directory listing failed, falling back to archive download:', error);
    }
    return this.fetchArchive(blob, folder);
  }

  /**
   * `folder` is the path in the repository and `prefix` the path within the skill, and both grow
   * together. From "skills/pdf" the subfolder "scripts" is listed as "skills/pdf/scripts" with the
   * prefix "scripts". Entries that are neither file nor directory are passed over.
   */
  private async listFolder(blob: BlobUrl, folder: string, prefix = ''): Promise<SkillFile[]> {
    const { owner, repo, ref } = blob;
    const path = folder === '.' ? '' : encodePath(folder);
    const url = `https://${API}/repos/${owner}/${repo}/contents/${path}?ref=${encodeURIComponent(ref)}`;
    const response = await this.fetchAllowed(url, { Accept: 'application/vnd.github+json' });
    if (!response.ok) throw new Error(`Failed to list GitHub skill files (${response.status})`);
    const items: unknown = JSON.parse((await this.readBody(response)).toString('utf8'));
    // For a path that is a file, the API answers with a single object and not with an array.
    if (!Array.isArray(items)) {
      throw new Error('GitHub skill URL must point to a directory-backed SKILL.md file');
    }
    const files: SkillFile[] = [];
    for (const item of items.filter(isRecord)) {
      const name = readText(item, 'name') ?? '';
      const relativePath = posix.join(prefix, name);
      if (item['type'] === 'dir') {
        files.push(...(await this.listFolder(blob, posix.join(folder, name), relativePath)));
      } else if (item['type'] === 'file') {
        // Counted down before the test: with a limit of 3 the counter reads 2, 1 and 0 for three
        // files, and a fourth makes it -1 and throws. Subfolders draw on the same counter but
        // don't count themselves.
        if (--this.filesLeft < 0) throw invalidParams('The skill has too many files');
        const content = await this.fetchBytes(readText(item, 'download_url') ?? '');
        files.push({ relativePath, content });
      }
    }
    return files;
  }

  private async fetchArchive(blob: BlobUrl, folder: string): Promise<SkillFile[]> {
    const { owner, repo, ref } = blob;
    const url = `https://${ARCHIVES}/${owner}/${repo}/tar.gz/${encodeURIComponent(ref)}`;
    const response = await this.fetchAllowed(url);
    if (!response.ok) {
      throw invalidParams(`Failed to download GitHub skill archive (${response.status})`);
    }
    // A listing that broke off may have used up part of the budget. The archive gets the full
    // amount again, which it needs because it holds the whole repository and not just the skill.
    this.bytesLeft = MAX_SKILL_DOWNLOAD_BYTES;
    const archive = await this.readBody(response, 'Skill archive exceeds the maximum allowed size');
    // The closing slash keeps out neighbours such as "skills/pdf-old" when "skills/pdf" is wanted.
    // dirname gives "." for a SKILL.md at the top of the repository, and then every path matches.
    const start = folder === '.' ? '' : `${folder}/`;
    // With "skills/pdf" wanted, "r-main/skills/pdf/a.txt" first becomes "skills/pdf/a.txt" and
    // then "a.txt". A path outside the folder gives undefined.
    const select = (path: string) => {
      // The first folder of such an archive is named after the repository.
      const inner = path.slice(path.indexOf('/') + 1);
      return inner.startsWith(start) ? inner.slice(start.length) : undefined;
    };
    const files = await readTarFiles(Readable.from([archive]), select, {
      limits: SKILL_FOLDER_LIMITS,
      signal: this.signal,
    }).catch(error => {
      throw invalidParams(getErrorMessage(error));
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
    for (let redirects = 0; ; redirects++) {
      const response = await this.send(url.href, {
        headers: { 'User-Agent': 'tarn-code', ...headers },
        redirect: 'manual',
        signal: this.signal,
      });
      const location = response.headers.get('location');
      // A 3xx answer without a Location can't be followed and goes back to the caller, whose check
      // of `ok` turns it into an error.
      if (response.status < 300 || response.status > 399 || !location) return response;
      await response.body?.cancel();
      // Five redirects are followed, which makes six requests at most. A redirect in answer to the
      // sixth throws.
      if (redirects >= MAX_REDIRECTS) {
        throw invalidParams('Skill download exceeded the maximum number of redirects');
      }
      if (!URL.canParse(location, url)) {
        throw invalidParams('Skill download redirected to an invalid URL');
      }
      // Resolved against the address just asked, so a relative Location works too. The new host
      // must be checked before the loop sends again.
      url = new URL(location, url);
      assertFetchHost(url);
    }
  }

  private async readBody(
    response: Response,
    tooLarge = 'Skill download exceeds the maximum allowed size',
  ): Promise<Buffer> {
    // The limit is what earlier bodies have left over, listings included, so many small files
    // can't add up to more than one large one could.
    const content = await readBoundedBody(response, this.bytesLeft, () => invalidParams(tooLarge));
    this.bytesLeft -= content.length;
    return content;
  }
}

const DOWNLOAD_LIMIT_MS = 120_000;

function assertFetchHost({ protocol, host }: URL): void {
  if (protocol === 'https:' && ALLOWED_FETCH_HOSTS.has(host)) return;
  throw invalidParams('Skill download redirected to a disallowed host');
}

/**
 * Encodes each segment but keeps the slashes: "my skills/a#b" becomes "my%20skills/a%23b". Left as
 * it is, the "#" would cut off the rest of the address.
 */
function encodePath(path: string): string {
  return path.split('/').map(encodeURIComponent).join('/');
}

/**
 * decodeURIComponent throws on a stray percent sign, as in "100%". Such a segment is kept as
 * written.
 */
function decode(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}

const logger = createDebugLogger('ACP');
