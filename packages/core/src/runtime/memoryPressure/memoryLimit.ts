/*
 * Works out how many bytes the process can use. The container files are tried in the order given,
 * and the first one with a believable limit wins. A file that is absent, unreadable or refused
 * leaves a log line and passes the turn to the next, and the host total is the last resort.
 */
import { readFileSync } from 'node:fs';
import { totalmem } from 'node:os';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';

export interface MemoryLimitSources {
  hostTotal: number;
  /** Newest form first. */
  containerFiles: ReadonlyArray<{ label: string; path: string }>;
}

/** The memory that this process may use: the container's limit, else what the machine has. */
export function findEffectiveMemoryLimit({
  hostTotal = totalmem(),
  containerFiles = CONTAINER_FILES,
}: Partial<MemoryLimitSources> = {}): number {
  for (const { label, path } of containerFiles) {
    const limit = readContainerLimit(path, hostTotal);
    if (limit === undefined) continue;
    debugLogger.info(`Using ${label} memory limit: ${formatMiB(limit)} MiB`);
    return limit;
  }
  debugLogger.info(`Using host memory limit: ${formatMiB(hostTotal)} MiB`);
  return hostTotal;
}

export function formatMiB(bytes: number): number {
  return Math.round(bytes / MIB);
}

function readContainerLimit(path: string, hostTotal: number): number | undefined {
  let content: string;
  try {
    content = readFileSync(path, 'utf8').trim();
  } catch (error) {
    debugLogger.debug(`Failed to read cgroup memory limit from ${path}: ${getErrorMessage(error)}`);
    return undefined;
  }
  if (content === 'max') return undefined;
  const limit = Number(content);
  const refuse = (level: 'warn' | 'debug', reason: string) => {
    debugLogger[level](`Ignoring ${reason} from ${path}: ${content}`);
    return undefined;
  };
  // The text is tested as well as the number, because `Number` would also take an empty text as 0
  // or `1e3` as 1000. The sign may pass here, so that `-1` is reported as out of range.
  if (!/^-?[0-9]+$/.test(content)) return refuse('warn', 'non-numeric cgroup memory limit');
  if (!Number.isFinite(limit) || limit <= 0) {
    return refuse('warn', 'out-of-range cgroup memory limit');
  }
  // A limit of 1000 bytes, say, would make any reading critical, so it counts as a mistake.
  if (limit < MIN_CGROUP_MEMORY_LIMIT) {
    return refuse('warn', 'unrealistically small cgroup memory limit');
  }
  // The first version writes "no limit" as a number close to 2^63.
  if (limit > Number.MAX_SAFE_INTEGER) return refuse('debug', 'unlimited cgroup memory limit');
  // With 16 GiB allowed on a machine of 8 GiB, the machine is the tighter bound. A host total of 0
  // is unknown and refuses nothing.
  if (hostTotal > 0 && limit > hostTotal) {
    return refuse('debug', 'cgroup memory limit above host total');
  }
  return limit;
}

const CONTAINER_FILES: MemoryLimitSources['containerFiles'] = [
  { label: 'cgroup v2', path: '/sys/fs/cgroup/memory.max' },
  { label: 'cgroup v1', path: '/sys/fs/cgroup/memory/memory.limit_in_bytes' },
];
const MIB = 1024 * 1024;
const MIN_CGROUP_MEMORY_LIMIT = 64 * MIB;
const debugLogger = createDebugLogger('MEMORY_PRESSURE');
