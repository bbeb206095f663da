import type { TextFileMeta } from '@tarn-code/core/files/content/textEncoding';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { AcpRequestError } from '../errors/acpRequestError.ts';
import { DAEMON_META_KEYS } from '../protocol/metaKeys.ts';

/** How an agent changes files. It reads them by itself, since both have the same disk. */
export interface BridgeFileSystem {
  writeText: (params: unknown) => Promise<object>;
}

/** On whose behalf a file is touched, for the record of all accesses. */
export interface AgentFileAccess {
  route: typeof WRITE_ROUTE;
  sessionId: string | undefined;
  path: string;
}

export interface WorkspaceFileSystemFactory {
  forRequest: (access: AgentFileAccess) => WorkspaceFileSystem;
  /** For tools of the agent, which may write outside of the workspace when their user allows it. */
  writeSameHostToolText?: (
    access: AgentFileAccess,
    file: {
      path: string;
      content: string;
      meta?: TextFileMeta;
      /** Of the bytes that the tool has read; empty when there was no file. */
      expectedHash: string;
    },
  ) => Promise<void>;
}

export interface WorkspaceFileSystem {
  /** The real path. Fails for one that may not be touched. */
  resolve: (path: string, intent: 'write') => Promise<string>;
  /** Without `meta` the file keeps its character set, its mark and its line ends. */
  writeTextOverwrite: (
    resolvedPath: string,
    content: string,
    options?: { meta?: TextFileMeta },
  ) => Promise<unknown>;
}

/** Files of the agent go through the daemon, under the rules that hold for its clients. */
export function createBridgeFileSystemAdapter(
  factory: WorkspaceFileSystemFactory,
  { allowSameHostToolWritesOutsideWorkspace = false } = {},
): BridgeFileSystem {
  return {
    writeText: params =>
      preserveFsErrors(async () => {
        const access = describeAccess(params);
        const content = readText(params, 'content') ?? '';
        const given = readMember(params, '_meta');
        const meta = sanitizeWriteMeta(given);
        const expectedHash = readText(given, DAEMON_META_KEYS.toolWrite);
        if (
          allowSameHostToolWritesOutsideWorkspace &&
          expectedHash !== undefined &&
          factory.writeSameHostToolText
        ) {
          await factory.writeSameHostToolText(access, {
            path: access.path,
            content,
            expectedHash,
            ...meta,
          });
          return {};
        }
        const files = factory.forRequest(access);
        await files.writeTextOverwrite(await files.resolve(access.path, 'write'), content, meta);
        return {};
      }),
  };
}

function describeAccess(params: unknown): AgentFileAccess {
  return {
    route: WRITE_ROUTE,
    sessionId: readText(params, 'sessionId'),
    path: readText(params, 'path') ?? '',
  };
}

/** Only what says how a text becomes bytes. */
export function sanitizeWriteMeta(given: unknown): { meta?: TextFileMeta } {
  const [bom, encoding, lineEnding] = ['bom', 'encoding', 'lineEnding'].map(name =>
    readMember(given, name),
  );
  const meta: TextFileMeta = {
    ...(typeof bom === 'boolean' && { bom }),
    ...(typeof encoding === 'string' && { encoding }),
    ...((lineEnding === 'lf' || lineEnding === 'crlf') && { lineEnding }),
  };
  return Object.keys(meta).length > 0 ? { meta } : {};
}

async function preserveFsErrors<Result>(work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    return preserveFsErrorOverAcp(error);
  }
}

/** So the agent can tell a path that it may not touch from a fault. */
export function preserveFsErrorOverAcp(error: unknown): never {
  const errorKind = readText(error, 'kind');
  if (readText(error, 'name') !== 'FsError' || errorKind === undefined) throw error;
  const [hint, status] = [readText(error, 'hint'), readMember(error, 'status')];
  const message = readText(error, 'message') ?? '';
  const code = errorKind === 'parse_error' ? INVALID_PARAMS : INTERNAL_ERROR;
  throw new AcpRequestError(code, message, {
    errorKind,
    // The message itself stays here, and the model has to learn what is wrong.
    hint: hint ? `${message} (${hint})` : message,
    ...(status !== undefined && { status }),
  });
}

const WRITE_ROUTE = 'ACP fs/write_text_file';
const INVALID_PARAMS = -32602;
const INTERNAL_ERROR = -32603;
