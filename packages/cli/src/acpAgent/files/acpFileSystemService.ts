import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import type { FileSystemCapabilities } from '@agentclientprotocol/sdk';
import { extractErrorMessage } from '@tarn-code/acp-bridge/errors/errorDetail';
import { detectLineEndingFromContent } from '@tarn-code/core/files/content/encodingDetection';
import type {
  ReadTextFileRequest,
  ReadTextFileResponse,
} from '@tarn-code/core/files/content/textEncoding';
import type {
  FileSystemService,
  WriteTextFileRequest,
} from '@tarn-code/core/files/fileSystemService';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { readText } from '@tarn-code/core/utils/json/members';
import { canonicalizeWorkspacePath, isSubpath } from '@tarn-code/core/utils/paths/paths';
import type { AcpClient } from '../acpClient.ts';

export interface AcpFilesOptions {
  /** Folders of the agent's own, of which the client knows nothing. */
  localReadRoots: readonly string[];
}

/**
 * Reads and writes through the editor, so that text which is not saved yet counts and none of it gets
 * lost. The editor knows texts only: character set, byte order mark and line ends come from the disk.
 */
export class AcpFileSystemService implements FileSystemService {
  readonly holdsUnsavedText = true;
  private readonly client: AcpClient;
  private readonly sessionId: string;
  private readonly capabilities: FileSystemCapabilities;
  private readonly local: FileSystemService;
  private readonly localRoots: readonly string[];
  /** Of the whole text, as it was seen or written last. */
  private readonly seen = new Map<string, string>();
  /** Files whose text came from the disk, since the editor did not give it. */
  private readonly readFromDisk = new Set<string>();
  /** Files whose byte order mark the editor gives as a part of the text, and takes so. */
  private readonly marked = new Set<string>();

  constructor(
    client: AcpClient,
    sessionId: string,
    capabilities: FileSystemCapabilities,
    local: FileSystemService,
    { localReadRoots }: AcpFilesOptions,
  ) {
    this.client = client;
    this.sessionId = sessionId;
    this.capabilities = capabilities;
    this.local = local;
    this.localRoots = localReadRoots;
  }

  async readTextFile(request: ReadTextFileRequest): Promise<ReadTextFileResponse> {
    const { path, signal } = request;
    if (await this.isOutOfReach(path)) {
      return this.local.readTextFile(request);
    }
    const size = request.stats?.size ?? (await stat(path)).size;
    // The editor would have to send all of it for a few lines.
    const isLong = size > MAX_WHOLE_BYTES;
    const text = isLong ? undefined : await this.readFromClient({ path }, signal);
    if (text === undefined) {
      this.readFromDisk.add(path);
      // From now on its times on the disk say whether it has changed.
      if (request.isForModel) this.seen.delete(path);
      return this.local.readTextFile(request);
    }
    this.readFromDisk.delete(path);
    if (request.isForModel) this.seen.set(path, fingerprint(text));
    const { _meta: onDisk } = await this.local.readTextFile({ path, line: 0, limit: 1, signal });
    if (onDisk.bom && text.startsWith(BYTE_ORDER_MARK)) this.marked.add(path);
    else this.marked.delete(path);
    return takeWindow(text, onDisk, request);
  }

  async writeTextFile(request: WriteTextFileRequest): Promise<void> {
    const { path, content, _meta, signal } = request;
    if (!this.capabilities.writeTextFile || (await this.isLocal(path))) {
      return this.local.writeTextFile(request);
    }
    const status = await stat(path).catch(() => undefined);
    const isLong = Math.max(status?.size ?? 0, content.length) > MAX_WHOLE_BYTES;
    // The editor may hold unsaved words that this text knows nothing of. On the disk it replaces none of them.
    const isBlind = !this.capabilities.readTextFile || this.readFromDisk.has(path);
    if (isLong || (status && isBlind)) {
      this.seen.delete(path);
      return this.local.writeTextFile(request);
    }
    const mark = _meta?.bom && this.marked.has(path) ? BYTE_ORDER_MARK : '';
    const text =
      mark + (_meta?.lineEnding === 'crlf' ? content.replace(/\r?\n/g, '\r\n') : content);
    const { sessionId } = this;
    // The editor may still write it later. Then it is not what was seen last, and has to be read again.
    const params = { path, content: text, sessionId };
    await this.client.request('fs/write_text_file', params, signal).catch(error => {
      signal?.throwIfAborted();
      throw new Error(describeFailedWrite(path, error), { cause: error });
    });
    this.seen.set(path, fingerprint(text));
  }

  async isAsLastSeen(path: string, signal?: AbortSignal): Promise<boolean | undefined> {
    const last = this.seen.get(path);
    const isInFile = existsSync(path);
    if (isInFile ? last === undefined : await this.isOutOfReach(path)) return undefined;
    // An editor that has closed it shows the saved text again.
    const text = (await this.readFromClient({ path }, signal)) ?? (await this.readSavedText(path));
    // What the user has begun to write may lie in no file yet. An empty text is nothing that could be lost.
    if (text === undefined || (text === '' && !isInFile)) return undefined;
    return fingerprint(text) === last;
  }

  private async readSavedText(path: string): Promise<string | undefined> {
    return this.local.readTextFile({ path }).then(
      ({ content }) => content,
      () => undefined,
    );
  }

  /** Nothing for a file that the editor can't give, such as one outside of its project. */
  private async readFromClient(
    request: ReadTextFileRequest,
    signal?: AbortSignal,
  ): Promise<string | undefined> {
    try {
      const params = toAcpReadTextFileRequest(request, this.sessionId);
      const answer = await this.client.request('fs/read_text_file', params, signal);
      const text = readText(answer, 'content');
      return text !== undefined && (await this.isMisread(request.path, text)) ? undefined : text;
    } catch (error) {
      signal?.throwIfAborted();
      logger.debug(`The client can't give ${request.path}: ${getErrorMessage(error)}`);
      return undefined;
    }
  }

  /** An editor that does not know the file's character set has signs for lost letters in it, and would save those. */
  private async isMisread(path: string, text: string): Promise<boolean> {
    if (!text.includes(LOST_LETTER)) return false;
    return (await this.readSavedText(path))?.includes(LOST_LETTER) === false;
  }

  private async isOutOfReach(path: string): Promise<boolean> {
    return !this.capabilities.readTextFile || (await this.isLocal(path));
  }

  private async isLocal(path: string): Promise<boolean> {
    const real = await resolveFuturePath(path);
    for (const root of this.localRoots) {
      if (isSubpath(await resolveFuturePath(root), real)) return true;
    }
    return false;
  }
}

/** The engine counts lines from 0, the protocol from 1. */
export function toAcpReadTextFileRequest(
  { path, line, limit }: Pick<ReadTextFileRequest, 'path' | 'line' | 'limit'>,
  sessionId: string,
): object {
  return {
    path,
    sessionId,
    ...(limit !== undefined && { limit }),
    ...(line !== undefined && { line: line + 1 }),
  };
}

export async function resolveRealPath(value: string): Promise<string | undefined> {
  if (!value.trim()) return undefined;
  try {
    return await realpath(resolve(value));
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) {
      const message = getErrorMessage(error);
      logger.warn('realpath failed during ACP local read fallback check', value, message);
    }
    return undefined;
  }
}

/** Also of what is only about to be written. */
async function resolveFuturePath(path: string): Promise<string> {
  return (await resolveRealPath(path)) ?? canonicalizeWorkspacePath(resolve(path));
}

function takeWindow(
  whole: string,
  onDisk: ReadTextFileResponse['_meta'],
  { line = 0, limit = Number.POSITIVE_INFINITY, maxOutputBytes = Infinity }: ReadTextFileRequest,
): ReadTextFileResponse {
  const text = onDisk.bom ? whole.replace(/^\ufeff/, '') : whole;
  const lines = text.split('\n');
  const wanted = lines.slice(line, line + limit).join('\n');
  const isCut = Buffer.byteLength(wanted) > maxOutputBytes;
  return {
    content: isCut ? Buffer.from(wanted).subarray(0, maxOutputBytes).toString() : wanted,
    _meta: {
      bom: onDisk.bom,
      encoding: onDisk.encoding,
      lineEnding: text.includes('\n') ? detectLineEndingFromContent(text) : onDisk.lineEnding,
      originalLineCount: lines.length,
      originalLineCountExact: true,
      ...(isCut && { truncatedByBytes: true }),
    },
  };
}

function fingerprint(text: string): string {
  return createHash('sha256')
    .update(text.replace(/^\ufeff/, '').replaceAll('\r\n', '\n'))
    .digest('base64url');
}

/** In the client's own words, where it has more to say than the protocol's "Internal error". */
export function describeFailedWrite(path: string, error: unknown): string {
  const reason = extractErrorMessage(error).trim();
  const isTelling = reason !== '' && !/^internal error\.?$/i.test(reason);
  return `${path} was not written: ${isTelling ? reason : 'the editor gives no reason.'}`;
}

const BYTE_ORDER_MARK = '\ufeff';
const LOST_LETTER = '\ufffd';

/** A message that is longer than the editor takes ends the connection. */
const MAX_WHOLE_BYTES = 10 * 1024 * 1024;

const logger = createDebugLogger('ACP');
