/*
 * Sends requests to GitHub's REST interface with the token that `gh` hands out, and turns each
 * failure into a `GithubError`. `request` is the way in: it passes through `send`, which fetches
 * the token, follows redirects and notes GitHub's time, and then judges the status. The list
 * methods build on it and follow the pages. The token and the clock difference are shared by all
 * calls of one client. There are no repeated attempts here except one after a refused token, since
 * waiting is the caller's matter.
 */
import { hasNeverConnected } from '@tarn-code/channel-base/connection/neverConnected';
import { scrubChildEnvironment } from '@tarn-code/core/runtime/envKeys';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { boundedFetch } from '@tarn-code/core/utils/network/boundedFetch';
import { execCommand } from '@tarn-code/core/utils/process/processRunner';
import type { GithubSettings } from './githubSettings.ts';

export interface GithubAnswer {
  /** 2xx or 304. */
  status: number;
  headers: Headers;
  /**
   * Parsed but not checked, so readers must expect any shape.
   */
  data: unknown;
}

export interface RequestOptions {
  method?: 'GET' | 'POST' | 'DELETE';
  body?: object;
  headers?: Readonly<Record<string, string>>;
  signal?: AbortSignal | undefined;
}

/** GitHub's REST interface, with the login of its command-line tool. The token stays in memory. */
export class GithubClient {
  private readonly settings: Pick<GithubSettings, 'baseUrl' | 'hostname'>;
  /**
   * Holds the promise and not the text, so requests that start together share one run of `gh`.
   */
  private token: Promise<string> | undefined;
  /** How far GitHub's clock is ahead of the local one. */
  private clockAheadMs = 0;

  constructor(settings: Pick<GithubSettings, 'baseUrl' | 'hostname'>) {
    this.settings = settings;
  }

  /** By GitHub's clock. Its times are never compared with those of this machine. */
  now(): number {
    return Date.now() + this.clockAheadMs;
  }

  async request(path: string, options: RequestOptions = {}): Promise<GithubAnswer> {
    let answer = await this.send(path, options);
    if (answer.status === 401) {
      // The operator may have signed in again meanwhile.
      this.token = undefined;
      // The second attempt reads the token from `gh` anew. If that one is refused too, the
      // operator has to act, and a `GithubLoginError` follows.
      answer = await this.send(path, options);
    }
    const { status, headers, data } = answer;
    // 304 is a success for callers that ask whether something has changed, and it brings no list
    // or object with it.
    if ((status >= 200 && status < 300) || status === 304) return answer;
    if (status === 401) throw new GithubLoginError(this.settings.hostname);
    const message = readText(data, 'message') ?? 'no reason given';
    throw new GithubError(`GitHub answered with status ${status}: ${message}`, { status, headers });
  }

  /** All pages of a list. */
  async listAll(path: string, options: RequestOptions = {}): Promise<unknown[]> {
    const first = await this.request(path, options);
    return [...readList(first), ...(await this.listFurther(path, first, options))];
  }

  /** The pages behind the first one. */
  async listFurther(
    path: string,
    first: GithubAnswer,
    options: RequestOptions = {},
  ): Promise<unknown[]> {
    const found: unknown[] = [];
    let last = first;
    // The path must already have a query, because the page is added with `&`: "/x?per_page=100"
    // becomes "/x?per_page=100&page=2". The link header of the last answer decides whether to go
    // on.
    for (let page = 2; hasNextPage(last) && page <= MAX_PAGES; page++) {
      last = await this.request(`${path}&page=${page}`, options);
      found.push(...readList(last));
    }
    return found;
  }

  private async send(path: string, { method = 'GET', body, headers, signal }: RequestOptions) {
    this.token ??= readGhToken(this.settings.hostname);
    // A failed read is forgotten, or each later request would get the same old error even after
    // the operator has signed in.
    const token = await this.token.catch(error => {
      this.token = undefined;
      throw error;
    });
    let address = `${this.settings.baseUrl}${path}`;
    for (let hop = 0; ; hop++) {
      const result = await boundedFetch(address, {
        method,
        headers: {
          Accept: 'application/vnd.github+json',
          Authorization: `Bearer ${token}`,
          'User-Agent': 'tarn-code',
          'X-GitHub-Api-Version': '2022-11-28',
          ...(body && { 'Content-Type': 'application/json' }),
          ...headers,
        },
        ...(body && { body: JSON.stringify(body) }),
        timeoutMs: REQUEST_TIMEOUT_MS,
        maxBytes: MAX_ANSWER_BYTES,
        signal,
      });
      // No answer came, so the error has no status. `isUnsent` tells whether a connection was ever
      // made, and by that whether a repeated POST could do its work twice.
      if (result.kind !== 'response') {
        const isUnsent = hasNeverConnected(result.error);
        throw new GithubError(result.error.message, { isUnsent, cause: result.error });
      }
      const { status, headers: received } = result;
      // Done before the status is looked at, since a refusal carries the time as well.
      this.followClock(received);
      // Hops 0, 1 and 2 may lead on, so there are four requests at most. The last answer is
      // returned even if it is another redirect, and `request` then throws for its status. Method
      // and body stay the same at the new address.
      const moved = hop < MAX_HOPS && findMoved(address, result);
      if (!moved) return { status, headers: received, data: parseJson(result.body.toString()) };
      address = moved;
    }
  }

  private followClock(headers: Headers): void {
    const time = Date.parse(headers.get('date') ?? '');
    // If the header says 12:00:40 while it is 12:00:10 here, the result is 30,000. Without a
    // readable date the last difference stays.
    if (!Number.isNaN(time)) this.clockAheadMs = time - Date.now();
  }
}

export class GithubError extends Error {
  /**
   * The wide type is needed: as a readonly literal it would not let the subclass below set another
   * name.
   */
  override readonly name: string = 'GithubError';
  /** Missing when no answer came. */
  readonly status: number | undefined;
  readonly headers: Headers | undefined;
  /** The request has not left this machine. */
  readonly isUnsent: boolean;

  constructor(
    message: string,
    details: { status?: number; headers?: Headers; isUnsent?: boolean; cause?: unknown } = {},
  ) {
    super(message, { cause: details.cause });
    this.status = details.status;
    this.headers = details.headers;
    this.isUnsent = details.isUnsent ?? false;
  }
}

/**
 * A class of its own, so callers can tell what only a person can mend: `githubApi` doesn't repeat
 * after it, and the channel stops polling.
 */
export class GithubLoginError extends GithubError {
  override readonly name = 'GithubLoginError';

  constructor(hostname: string, reason = `${hostname} refuses the login.`) {
    const hint = `Run \`gh auth login --hostname ${hostname}\`, and start the channel again.`;
    super(`${reason} ${hint}`, { status: 401 });
  }
}

/**
 * Anything but a list counts as an empty one, so a strange answer yields no entries instead of an
 * error.
 */
export function readList({ data }: GithubAnswer): unknown[] {
  return Array.isArray(data) ? data : [];
}

async function readGhToken(hostname: string): Promise<string> {
  try {
    const command = ['auth', 'token', '--hostname', hostname];
    const env = { ...scrubChildEnvironment(process.env), GH_PROMPT_DISABLED: '1' };
    const { stdout } = await execCommand('gh', command, { env, timeout: GH_TIMEOUT_MS });
    // Empty output, or output with white space inside, is no token and falls through to the error
    // at the end.
    if (/^\S+$/.test(stdout.trim())) return stdout.trim();
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) {
      throw new GithubLoginError(hostname, "GitHub's command-line tool `gh` is not installed.");
    }
    // A busy machine is no reason to give up.
    if (readMember(error, 'killed') === true)
      throw new GithubError('`gh` has not answered in time.');
  }
  throw new GithubLoginError(hostname, `\`gh\` is not signed in to ${hostname}.`);
}

/** Where a renamed repository is now. The token goes to no other host. */
function findMoved(
  address: string,
  { status, headers }: { status: number; headers: Headers },
): string | undefined {
  const location = headers.get('location');
  if (![301, 302, 307, 308].includes(status) || !location) return undefined;
  // `location` may be relative, so it is resolved against the address just asked. Scheme, host and
  // port must all be the same. Otherwise the redirect is not followed, and its status becomes an
  // error.
  const target = new URL(location, address);
  return target.origin === new URL(address).origin ? target.href : undefined;
}

function hasNextPage({ headers }: GithubAnswer): boolean {
  return /rel="next"/.test(headers.get('link') ?? '');
}

const REQUEST_TIMEOUT_MS = 30_000;
/**
 * When this runs out the process is killed, which `readGhToken` reports as a plain `GithubError`
 * that may be tried again.
 */
const GH_TIMEOUT_MS = 15_000;
const MAX_ANSWER_BYTES = 32 * 1_024 * 1_024;
const MAX_HOPS = 3;
/** The newest stand on the first one, so whoever stops early loses the oldest. */
const MAX_PAGES = 1_000;
