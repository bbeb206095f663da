/*
 * Reads files straight from the disk and sends writes through the daemon, which can refuse one if
 * the file has changed in between. The link between the two is a hash: a whole read puts it into
 * `_meta`, and the caller hands that `_meta` back with the write. Texts too large for the daemon
 * go to the local service instead.
 */
import { readFile } from 'node:fs/promises';
import { hashContent, MAX_WRITE_BYTES } from '@tarn-code/acp-bridge/files/contentHash';
import { DAEMON_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { decodeBufferWithEncodingInfoAsync } from '@tarn-code/core/files/content/encodingDetection';
import {
  type ReadTextFileRequest,
  type ReadTextFileResponse,
  toReadTextFileResponse,
} from '@tarn-code/core/files/content/textEncoding';
import { toWholeText } from '@tarn-code/core/files/content/textRange';
import type {
  FileSystemService,
  WriteTextFileRequest,
} from '@tarn-code/core/files/fileSystemService';
import { StructuredToolError } from '@tarn-code/core/tools/base/toolBase';
import { ToolErrorType } from '@tarn-code/core/tools/base/toolTypes';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { AcpClient } from '../acpClient.ts';
import { describeFailedWrite } from './acpFileSystemService.ts';

/**
 * Writes through the daemon, so that what its clients change at the same moment isn't lost. Both have the
 * same disk, so reading takes no way around.
 */
export class DaemonFileSystemService implements FileSystemService {
  private readonly client: Pick<AcpClient, 'request'>;
  private readonly sessionId: string;
  private readonly local: FileSystemService;

  constructor(client: Pick<AcpClient, 'request'>, sessionId: string, local: FileSystemService) {
    this.client = client;
    this.sessionId = sessionId;
    this.local = local;
  }

  async readTextFile(request: ReadTextFileRequest): Promise<ReadTextFileResponse> {
    const { path, line, limit, maxOutputBytes, signal } = request;
    // A single bound makes it a partial read, which goes to the local service and gets no hash
    // here.
    const isWhole = [line, limit, maxOutputBytes].every(bound => bound === undefined);
    if (!isWhole) return this.local.readTextFile(request);
    const bytes = await readFile(path, { signal });
    const text = toWholeText(await decodeBufferWithEncodingInfoAsync(bytes));
    const { content, _meta } = toReadTextFileResponse(text);
    // Text and hash come from the same bytes. A second read for the hash could catch a newer file
    // and hide the change.
    return { content, _meta: { ..._meta, hash: hashContent(bytes) } };
  }

  async writeTextFile(request: WriteTextFileRequest): Promise<void> {
    const { path, content, _meta: { hash = '', ...form } = {}, signal } = request;
    // Counted in bytes, not characters: an "é" takes two in UTF-8.
    if (Buffer.byteLength(content) > MAX_WRITE_BYTES) return this.local.writeTextFile(request);
    const { sessionId } = this;
    // The hash is taken out of the form and travels under the daemon's own key.
    const _meta = { ...form, [DAEMON_META_KEYS.toolWrite]: hash };
    try {
      await this.client.request('fs/write_text_file', { path, content, sessionId, _meta }, signal);
    } catch (error) {
      const data = readMember(error, 'data');
      const kind = readText(data, 'errorKind');
      // In the character set of the file, a text can take more room.
      if (kind === 'file_too_large') return this.local.writeTextFile(request);
      // A local write here would overwrite the other change, so the model is told to read again.
      if (kind === 'hash_mismatch') {
        throw new StructuredToolError(
          `${path} has changed since it was read, so nothing was written. Read it again, then repeat the change on its current text.`,
          ToolErrorType.INVALID_TOOL_PARAMS,
        );
      }
      // After an abort the signal's own reason is thrown, not a failed write.
      signal?.throwIfAborted();
      // An error without a kind is described with the path; one with a kind gives its hint, or
      // else the bare kind.
      const reason = kind === undefined ? describeFailedWrite(path, error) : undefined;
      throw new Error(reason ?? readText(data, 'hint') ?? kind, { cause: error });
    }
  }
}
