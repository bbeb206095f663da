import { createHash } from 'node:crypto';
import type { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { DaemonLog } from '../log/daemonLog.ts';
import type { FsIntent } from './pathPolicy.ts';

/** Who touches files, and by which way. */
export interface FsRequestContext {
  route: string;
  originatorClientId?: string | undefined;
  sessionId?: string | undefined;
}

export interface FsAudit {
  recordAccess: (access: FsAccess) => void;
  recordDenied: (denial: FsDenial) => void;
}

export interface FsAccess {
  intent: FsIntent;
  absolute: string;
  durationMs: number;
  sizeBytes: number;
}

export interface FsDenial {
  intent: FsIntent;
  /** The path as it was given. */
  input: string;
  error: ServeError;
}

/** Logs are handed around, so they name no path; whoever knows one can look for its hash. */
export function createFsAudit(log: DaemonLog, context: FsRequestContext): FsAudit {
  return {
    recordAccess: ({ absolute, ...access }) =>
      log.debug('file access', { ...context, ...access, pathHash: hashPath(absolute) }),
    recordDenied({ intent, input, error }) {
      const level = SERIOUS_KINDS.has(error.code) ? 'warn' : 'info';
      const fields = { ...context, intent, errorKind: error.code, pathHash: hashPath(input) };
      log[level]('file access refused', fields);
    },
  };
}

/** Nobody gets there by a slip of the pen. */
const SERIOUS_KINDS: ReadonlySet<string> = new Set(['symlink_escape', 'path_outside_workspace']);

function hashPath(path: string): string {
  return createHash('sha256').update(path).digest('hex').slice(0, 16);
}
