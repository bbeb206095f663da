/** What the user has said about the servers that projects bring along. */
import { mkdirSync } from 'node:fs';
import { dirname, join, resolve, win32 } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { atomicWriteFileSync, moveCorruptFileAside } from '@tarn-code/core/utils/files/atomicWrite';
import { withFileLockSync } from '@tarn-code/core/utils/files/fileLock';
import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { stripComments } from 'jsonc-parser';
import { hashMcpServerConfig } from './configHash.ts';

/**
 * `pending` is never written by `setState`. It is the answer whenever no valid decision fits the
 * present configuration.
 */
export type ApprovalState = 'approved' | 'rejected' | 'pending';

/**
 * Server names to their records. The values stay `unknown` because they come from a file, and are
 * checked before use.
 */
type ServerApprovals = Record<string, unknown>;
/**
 * Project keys, as `toProjectKey` makes them, to the `ServerApprovals` of each project.
 */
type Approvals = Record<string, unknown>;

/**
 * A snapshot of the file: `getState` answers from `approvals` without reading again, and
 * `setState` replaces them with what it has just saved. Both work through `this`, so they have to
 * be called on the object.
 */
export interface LoadedMcpApprovals {
  path: string;
  approvals: Approvals;
  /**
   * Filled when the file can't be read or parsed. `approvals` is then empty, and each server
   * counts as pending.
   */
  errors: Array<{ message: string; path: string }>;
  getState(projectRoot: string, server: string, config: MCPServerConfig): ApprovalState;
  /** Fails when the decision can't be kept. */
  setState(
    projectRoot: string,
    server: string,
    config: MCPServerConfig,
    status: 'approved' | 'rejected',
  ): void;
}

export function getMcpApprovalsPath(): string {
  return join(Storage.getGlobalTarnDir(), 'mcp-approvals.json');
}

/** Other sessions write too, so the file is read for each use. */
export function loadMcpApprovals(): LoadedMcpApprovals {
  const path = getMcpApprovalsPath();
  const loaded: LoadedMcpApprovals = {
    path,
    ...readApprovals(path),
    getState(projectRoot, server, config) {
      const servers = this.approvals[toProjectKey(projectRoot)];
      const record = isRecord(servers) ? readOwn(servers, server) : undefined;
      // A decision holds only for the configuration it was made for. If the arguments of an
      // approved server change, the hash differs and the state falls back to `pending`; a
      // rejection lapses in the same way.
      const isCurrent = isRecord(record) && record['configHash'] === hashMcpServerConfig(config);
      const status = isCurrent ? record['status'] : undefined;
      return status === 'approved' || status === 'rejected' ? status : 'pending';
    },
    setState(projectRoot, server, config, status) {
      const record = { status, configHash: hashMcpServerConfig(config) };
      // The result also holds what other sessions have saved since the snapshot was taken.
      this.approvals = saveMcpApproval(path, toProjectKey(projectRoot), server, record);
    },
  };
  return loaded;
}

export function isServerApproved(
  projectRoot: string,
  server: string,
  config: MCPServerConfig,
): boolean {
  return loadMcpApprovals().getState(projectRoot, server, config) === 'approved';
}

/** Adds one decision to those that are on disk by now, and gives all of them. */
function saveMcpApproval(
  path: string,
  project: string,
  server: string,
  record: { status: string; configHash: string },
): Approvals {
  mkdirSync(dirname(path), { recursive: true });
  // Reading and writing share one lock. If the file were read before it, two sessions could start
  // from the same content, and the later write would drop the decision of the earlier.
  return withFileLockSync(path, () => {
    const { approvals, errors } = readApprovals(path);
    // Somebody may still want to mend what it holds.
    if (errors.length > 0) moveCorruptFileAside(path);
    const servers = approvals[project];
    // Only one server's record is replaced; other servers and projects are carried over. After an
    // unreadable file there is nothing to carry over, and the new one starts with this record
    // alone.
    const changed = {
      ...approvals,
      [project]: { ...(isRecord(servers) ? servers : {}), [server]: record },
    };
    // The file is for its owner alone to read and write.
    atomicWriteFileSync(path, `${JSON.stringify(changed, null, 2)}\n`, {
      mode: 0o600,
      forceMode: true,
    });
    return changed;
  });
}

function readApprovals(path: string): Pick<LoadedMcpApprovals, 'approvals' | 'errors'> {
  try {
    const text = readTextIfPresent(path);
    // A missing file is the normal state before the first decision, not an error.
    if (text === undefined) return { approvals: {}, errors: [] };
    const parsed: unknown = JSON.parse(stripComments(text));
    if (!isRecord(parsed)) throw new Error('MCP approvals file is not a valid JSON object.');
    return { approvals: normalizeProjectKeys(parsed), errors: [] };
  } catch (error) {
    return { approvals: {}, errors: [{ message: getErrorMessage(error), path }] };
  }
}

/** Windows takes paths that differ only in case for the same. */
export function normalizeProjectKeys(
  approvals: Approvals,
  platform: NodeJS.Platform = process.platform,
): Approvals {
  if (platform !== 'win32') return approvals;
  const result: Approvals = {};
  for (const [project, servers] of Object.entries(approvals)) {
    // `C:\Work` and `c:\work` both become `c:\work`. A key that is no absolute path keeps its
    // spelling.
    const key = win32.isAbsolute(project) ? project.toLowerCase() : project;
    const present = result[key];
    // When two spellings meet, two records are merged. An entry that is no record gives way to the
    // later one, but never replaces a record.
    if (isRecord(present) && isRecord(servers)) result[key] = mergeServers(present, servers);
    else if (!isRecord(present)) result[key] = servers;
  }
  return result;
}

/** Of two different decisions, the one that rejects wins, else the later one. */
function mergeServers(present: ServerApprovals, incoming: ServerApprovals): ServerApprovals {
  const merged = { ...present };
  for (const [server, record] of Object.entries(incoming)) {
    if (!isRecord(record)) continue;
    const known = readOwn(merged, server);
    // Rejected then approved stays rejected, while approved then rejected becomes rejected. With
    // equal statuses the earlier record stays, along with its hash.
    const isDecided =
      isRecord(known) && (known['status'] === record['status'] || known['status'] === 'rejected');
    if (!isDecided) merged[server] = record;
  }
  return merged;
}

/**
 * Server names are free text: for one called `constructor`, a plain lookup would find what every
 * object inherits.
 */
function readOwn(record: Record<string, unknown>, key: string): unknown {
  return Object.hasOwn(record, key) ? record[key] : undefined;
}

/**
 * Has to lower the case just as `normalizeProjectKeys` does, or stored decisions would not be
 * found on Windows.
 */
function toProjectKey(projectRoot: string): string {
  const path = resolve(projectRoot);
  return process.platform === 'win32' ? path.toLowerCase() : path;
}
