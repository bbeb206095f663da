import type { TextFileMeta } from '@tarn-code/core/files/content/textEncoding';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { AcpRequestError } from '../errors/acpRequestError.ts';
import { SESSION_META_KEYS } from '../protocol/metaKeys.ts';

/** The files of a workspace, as its agent sees them. */
export interface BridgeFileSystem {
  readText: (params: unknown) => Promise<{ content: string; _meta?: object }>;
  writeText: (params: unknown) => Promise<object>;
}

/** On whose behalf a file is touched, for the record of all accesses. */
export interface AgentFileAccess {
  route: typeof READ_ROUTE | typeof WRITE_ROUTE;
  sessionId: string | undefined;
  path: string;
}

export interface WorkspaceFileSystemFactory {
  forRequest: (access: AgentFileAccess) => WorkspaceFileSystem;
  /** For tools of the agent, which may write outside of the workspace when their user allows it. */
  writeSameHostToolText?: (
    access: AgentFileAccess,
    file: { path: string; content: string; meta?: TextFileMeta },
  ) => Promise<void>;
}

export interface WorkspaceFileSystem {
  /** The real path. Fails for one that may not be touched. */
  resolve: (path: string, intent: 'read' | 'write') => Promise<string>;
  /** Without `meta` the file keeps its character set, its mark and its line ends. */
  writeTextOverwrite: (
    resolvedPath: string,
    content: string,
    options?: { meta?: TextFileMeta },
  ) => Promise<unknown>;
  readText: (
    resolvedPath: string,
    range: { line?: number; limit?: number },
  ) => Promise<{ content: string; meta?: object }>;
}

/** Files of the agent go through the daemon, under the rules that hold for its clients. */
export function createBridgeFileSystemAdapter(
  factory: WorkspaceFileSystemFactory,
  { allowSameHostToolWritesOutsideWorkspace = false } = {},
): BridgeFileSystem {
  return {
    readText: params =>
      preserveFsErrors(async () => {
        const access = describeAccess(params, READ_ROUTE);
        const files = factory.forRequest(access);
        const path = await files.resolve(access.path, 'read');
        const { content, meta } = await files.readText(path, {
          ...readCount(params, 'line'),
          ...readCount(params, 'limit'),
        });
        return { content, ...(meta && { _meta: meta }) };
      }),
    writeText: params =>
      preserveFsErrors(async () => {
        const access = describeAccess(params, WRITE_ROUTE);
        const content = readText(params, 'content') ?? '';
        const given = readMember(params, '_meta');
        const meta = sanitizeWriteMeta(given);
        const isFromTool = readMember(given, SESSION_META_KEYS.toolWrite) === true;
        if (
          allowSameHostToolWritesOutsideWorkspace &&
          isFromTool &&
          factory.writeSameHostToolText
        ) {
          await factory.writeSameHostToolText(access, { path: access.path, content, ...meta });
          return {};
        }
        const files = factory.forRequest(access);
        await files.writeTextOverwrite(await files.resolve(access.path, 'write'), content, meta);
        return {};
      }),
  };
}

function describeAccess(params: unknown, route: AgentFileAccess['route']): AgentFileAccess {
  return {
    route,
    sessionId: readText(params, 'sessionId'),
    path: readText(params, 'path') ?? '',
  };
}

function readCount<Name extends 'line' | 'limit'>(
  params: unknown,
  name: Name,
): { [Each in Name]?: number } {
  const count = readMember(params, name);
  return (typeof count === 'number' && count > 0 ? { [name]: count } : {}) as {
    [Each in Name]?: number;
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
  const [hint, status] = [readMember(error, 'hint'), readMember(error, 'status')];
  const code = errorKind === 'parse_error' ? INVALID_PARAMS : INTERNAL_ERROR;
  throw new AcpRequestError(code, readText(error, 'message') ?? '', {
    errorKind,
    ...(hint !== undefined && { hint }),
    ...(status !== undefined && { status }),
  });
}

const READ_ROUTE = 'ACP fs/read_text_file';
const WRITE_ROUTE = 'ACP fs/write_text_file';
const INVALID_PARAMS = -32602;
const INTERNAL_ERROR = -32603;
