/** Where finished pages go: a folder of the user, a host that a command uploads to, or a bucket. */
import { createHash } from 'node:crypto';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { Storage } from '../../../config/storage/storage.ts';
import type { SessionValues } from '../../../config/values.ts';
import type { ArtifactHostSettings, ArtifactKelvoSettings } from '../../../config/valueTypes.ts';
import { scrubChildEnvironment } from '../../../runtime/envKeys.ts';
import { atomicWriteFile } from '../../../utils/files/atomicWrite.ts';
import { readText } from '../../../utils/json/members.ts';
import { isThisMachine } from '../../../utils/network/addressRanges.ts';
import { boundedFetch, expectResponse } from '../../../utils/network/boundedFetch.ts';
import { execCommand } from '../../../utils/process/processRunner.ts';
import { cutText } from '../../../utils/text/formatters.ts';
import { kelvoCredentialsFromEnv, signKelvoPut } from './kelvoSignature.ts';

/**
 * Holds for the upload command as well as for the request to the bucket.
 */
const UPLOAD_TIMEOUT_MS = 60_000;
const MAX_ERROR_LENGTH = 1_000;
const MAX_ANSWER_BYTES = 1024 * 1024;

export interface PublishInput {
  id: string;
  html: string;
  signal?: AbortSignal;
}

export interface PublishResult {
  id: string;
  url: string;
  /** For pages on this machine. */
  filePath?: string;
}

export interface ArtifactPublisher {
  readonly kind: 'local' | 'host' | 'kelvo';
  /** Where a page goes that leaves this machine. Fails when a setting is missing. */
  describeTarget(): string | undefined;
  /**
   * Rejects when the page could not be stored. With unchanged settings, the same id leads to the
   * same place and address, which is what makes replacing a page work.
   */
  publish(input: PublishInput): Promise<PublishResult>;
}

/**
 * Just the three getters that the choice needs, so a caller can pass something smaller than a
 * whole configuration.
 */
type PublisherConfig = Pick<
  SessionValues,
  'getArtifactPublisherKind' | 'getArtifactPublisherHostConfig' | 'getArtifactPublisherKelvoConfig'
>;

/**
 * Missing settings are replaced by empty ones, so creating a publisher succeeds. The publisher's
 * own check then fails on first use, with the name of the setting that is missing.
 */
export function createArtifactPublisher(config: PublisherConfig): ArtifactPublisher {
  // Widened to a string so that the default branch can still put an unexpected value into its
  // message.
  const kind: string = config.getArtifactPublisherKind();
  switch (kind) {
    case 'host':
      return new HostPublisher(
        config.getArtifactPublisherHostConfig() ?? { uploadCommand: '', urlTemplate: '' },
      );
    case 'kelvo':
      return new KelvoPublisher(
        config.getArtifactPublisherKelvoConfig() ?? { bucket: '', endpoint: '' },
      );
    case 'local':
      return new LocalPublisher();
    default:
      throw new Error(`Unknown artifact publisher kind: ${kind}`);
  }
}

/**
 * Keeps one folder for each id with an index.html in it, so publishing an id again writes to the
 * same file.
 */
export class LocalPublisher implements ArtifactPublisher {
  readonly kind = 'local';
  private readonly baseDir: string;

  constructor(baseDir = path.join(Storage.getGlobalTarnDir(), 'artifacts')) {
    this.baseDir = baseDir;
  }

  getBaseDir(): string {
    return this.baseDir;
  }

  describeTarget(): undefined {
    return undefined;
  }

  /**
   * The modes leave folder and file to their owner alone. An existing folder is no error, which a
   * second publish of the same id relies on; its mode stays as it was.
   */
  async publish({ id, html }: PublishInput): Promise<PublishResult> {
    const folder = path.join(this.baseDir, id);
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const filePath = path.join(folder, 'index.html');
    await atomicWriteFile(filePath, html, { mode: 0o600 });
    // The conversion encodes characters such as spaces or # in the path, which would break an
    // address put together by hand.
    return { id, url: pathToFileURL(filePath).href, filePath };
  }
}

/** Runs the user's command: `{file}` stands for the page, `{key}` for its name on the host. */
class HostPublisher implements ArtifactPublisher {
  readonly kind = 'host';
  private readonly settings: ArtifactHostSettings;

  constructor(settings: ArtifactHostSettings) {
    this.settings = settings;
  }

  /**
   * Shows the address with "…" in place of the key, since the page's id is not known here, and the
   * command with its placeholders still in it. Reading the settings first makes a faulty one fail
   * before the user is asked.
   */
  describeTarget(): string {
    const { words } = this.read();
    return `${this.createUrl('…')} with \`${words.join(' ')}\``;
  }

  /**
   * Writes the page into a temporary folder, runs the command on it and removes the folder again.
   * Settings are checked before anything is written.
   */
  async publish({ id, html, signal }: PublishInput): Promise<PublishResult> {
    const { words, prefix } = this.read();
    const key = `${prefix}/${id}.html`;
    // A folder of its own for each call, so that two uploads at once can't overwrite each other's
    // index.html.
    const folder = await mkdtemp(path.join(tmpdir(), 'tarn-page-'));
    try {
      const file = path.join(folder, 'index.html');
      await writeFile(file, html, { mode: 0o600 });
      // The placeholders are filled in after the command has been split, so a path with spaces
      // stays one argument. The replacements are functions because a plain string would have
      // patterns such as $& interpreted. The empty default only satisfies the types: a command
      // without words has been refused already.
      const [program = '', ...args] = words.map(word =>
        word.replaceAll('{file}', () => file).replaceAll('{key}', () => key),
      );
      // Starting in the home folder gives a relative path in the command the same meaning whatever
      // project the session is in.
      await execCommand(program, args, {
        cwd: homedir(),
        env: scrubChildEnvironment(process.env),
        timeout: UPLOAD_TIMEOUT_MS,
        ...(signal && { signal }),
      });
    } catch (error) {
      // When the call was cancelled, the reason of the abort is thrown instead of a report about a
      // failed command.
      signal?.throwIfAborted();
      throw new Error(describeFailedUpload(error));
    } finally {
      // Runs after success, failure and cancelling alike. The command must therefore be done with
      // the file when it exits.
      await rm(folder, { recursive: true, force: true });
    }
    // The address comes from the template alone; what the command prints is not looked at.
    return { id, url: this.createUrl(key) };
  }

  /**
   * Checks the settings on each use and throws at the first fault. Without {file} in some word the
   * command could not know which page to upload, so that is refused here and not left to the
   * command.
   */
  private read(): { words: string[]; prefix: string } {
    const { uploadCommand, urlTemplate, keyPrefix } = this.settings;
    const words = tokenizeCommand(uploadCommand);
    if (words.length === 0) throw missing('artifact.host.uploadCommand');
    if (!words.some(word => word.includes('{file}'))) {
      throw new Error('artifact.host.uploadCommand must hold {file}, the place of the page.');
    }
    if (!urlTemplate.trim()) throw missing('artifact.host.urlTemplate');
    return { words, prefix: normalizeKeyPrefix(keyPrefix, 'host') };
  }

  private createUrl(key: string): string {
    return this.settings.urlTemplate.trim().replaceAll('{key}', () => key);
  }
}

class KelvoPublisher implements ArtifactPublisher {
  readonly kind = 'kelvo';
  private readonly settings: ArtifactKelvoSettings;

  constructor(settings: ArtifactKelvoSettings) {
    this.settings = settings;
  }

  describeTarget(): string {
    const { bucket, address } = this.read();
    return `the bucket ${bucket} at ${address.host}, where everybody can read it`;
  }

  /**
   * Uploads the page with one signed PUT. Digest, type and date go into the signature and again
   * into the headers, and must be the same strings in both places, or the signature no longer fits
   * the request.
   */
  async publish({ id, html, signal }: PublishInput): Promise<PublishResult> {
    const { bucket, address, prefix } = this.read();
    // The credentials come from the environment at each publish, not from the settings.
    const credentials = kelvoCredentialsFromEnv();
    if (!credentials) {
      throw new Error(
        'The key for Kelvo is missing: KELVO_ACCESS_KEY_ID and KELVO_ACCESS_KEY_SECRET are not set.',
      );
    }
    const key = `${prefix}/${id}.html`;
    // The digest is taken over the UTF-8 bytes of the page, the same bytes that are sent as the
    // body.
    const contentMd5 = createHash('md5').update(html).digest('base64');
    const contentType = 'text/html; charset=utf-8';
    const date = new Date().toUTCString();
    const { authorization, headers } = signKelvoPut({
      bucket,
      key,
      contentMd5,
      contentType,
      date,
      credentials,
      acl: 'public-read',
    });
    // The signature covers the bucket and the key, and this address has to name the same two.
    const url = createObjectUrl(address, bucket, key);
    const response = await boundedFetch(url, {
      method: 'PUT',
      body: html,
      headers: {
        ...headers,
        authorization,
        date,
        'content-md5': contentMd5,
        'content-type': contentType,
      },
      timeoutMs: UPLOAD_TIMEOUT_MS,
      maxBytes: MAX_ANSWER_BYTES,
      signal,
    });
    const { ok, status, body } = expectResponse(response);
    if (ok) return { id, url };
    // The reason is taken from the answer's Message element. Without one the text stays empty and
    // the error ends after the status: "(HTTP 403)" instead of "(HTTP 403): Denied".
    const [, message = ''] = /<Message>([^<]*)<\/Message>/.exec(body.toString()) ?? [];
    const reason = message && `: ${cutText(message, MAX_ERROR_LENGTH)}`;
    throw new Error(`Kelvo refused the page (HTTP ${status})${reason}`);
  }

  /**
   * Gives the settings trimmed and checked, or throws an error that names the setting at fault.
   */
  private read(): { bucket: string; address: URL; prefix: string } {
    const { bucket, endpoint, keyPrefix } = this.settings;
    if (!bucket.trim()) throw missing('artifact.kelvo.bucket');
    // The name can become the first part of a host name, so only lower-case letters, digits, dots
    // and hyphens pass, with a letter or digit in front.
    if (!/^[a-z0-9][a-z0-9.-]*$/.test(bucket.trim())) {
      throw new Error('artifact.kelvo.bucket is not the name of a bucket.');
    }
    if (!endpoint.trim()) throw missing('artifact.kelvo.endpoint');
    const text = /^https?:\/\//i.test(endpoint.trim())
      ? endpoint.trim()
      : `https://${endpoint.trim()}`;
    const address = URL.canParse(text) ? new URL(text) : undefined;
    // Plain HTTP is accepted only when the endpoint is this machine.
    if (!address || (address.protocol !== 'https:' && !isThisMachine(address.hostname))) {
      throw new Error('artifact.kelvo.endpoint must be an HTTPS address.');
    }
    return { bucket: bucket.trim(), address, prefix: normalizeKeyPrefix(keyPrefix, 'kelvo') };
  }
}

/** Buckets are hosts of their own, except on a server for tests. */
function createObjectUrl(address: URL, bucket: string, key: string): string {
  // Starting from the origin drops any path or query of the endpoint but keeps its port. For the
  // bucket "pages" and the key "artifacts/x.html", the host gets "pages." in front and the path is
  // /artifacts/x.html; on this machine the host stays and the path is /pages/artifacts/x.html.
  const url = new URL(address.origin);
  const isHost = !isThisMachine(address.hostname);
  if (isHost) url.hostname = `${bucket}.${address.hostname}`;
  url.pathname = isHost ? `/${key}` : `/${bucket}/${key}`;
  return url.href;
}

/** Words as a shell would read them, but no shell ever sees them, and there is no escape character. */
export function tokenizeCommand(command: string): string[] {
  const words: string[] = [];
  // Undefined means that no word has begun, while an empty string is a word without characters
  // yet. That difference lets "" count as an empty argument and keeps several spaces in a row from
  // making words.
  let word: string | undefined;
  let quote: string | undefined;
  for (const character of command) {
    if (quote !== undefined) {
      // Inside quotes only the same mark ends them; spaces and the other kind of mark are ordinary
      // characters.
      if (character === quote) quote = undefined;
      else word += character;
    } else if (character === '"' || character === "'") {
      quote = character;
      // A quote may open in the middle of a word, which then goes on: a"b c" gives the one word ab
      // c.
      word ??= '';
    } else if (/\s/.test(character)) {
      if (word !== undefined) words.push(word);
      word = undefined;
    } else {
      word = (word ?? '') + character;
    }
  }
  if (quote !== undefined) throw new Error('Unterminated quote in uploadCommand.');
  // The last word has no space behind it that would have added it to the list.
  return word === undefined ? words : [...words, word];
}

/**
 * Makes the front part of a key, without slashes at its ends because the caller adds its own:
 * "/team/pages/" becomes "team/pages". An absent or empty prefix means "artifacts", but one made
 * of slashes alone is an error.
 */
export function normalizeKeyPrefix(
  prefix: string | undefined,
  publisher: 'host' | 'kelvo',
): string {
  if (!prefix) return 'artifacts';
  const name = `artifact.${publisher}.keyPrefix`;
  const stripped = prefix.replace(/^\/+|\/+$/g, '');
  if (!stripped) throw new Error(`${name} must not be empty or "/" after stripping slashes.`);
  // In an address # would begin the fragment, ? the query and % an encoded character, so the key
  // would no longer name the same object.
  if (/[#?%\s]/.test(stripped)) {
    throw new Error(`${name} must not contain #, ?, %, or whitespace.`);
  }
  return stripped;
}

function missing(setting: string): Error {
  return new Error(`The setting ${setting} is missing.`);
}

/**
 * Prefers what the command wrote to its error output, then its normal output, then the message of
 * the error itself. Long output is cut, so the end of it can be lost.
 */
function describeFailedUpload(error: unknown): string {
  const output = (readText(error, 'stderr') || readText(error, 'stdout') || '').trim();
  const reason = output || readText(error, 'message') || 'unknown error';
  return `The upload command failed: ${cutText(reason, MAX_ERROR_LENGTH)}`;
}
