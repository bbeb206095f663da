/** Finds the processes that a tool server has started, however they were started, and ends them. */
import { readdir, readFile } from 'node:fs/promises';
import { createDebugLogger } from '../log/debugLogger.ts';
import { getErrorMessage, hasErrorCode } from '../utils/errors/errors.ts';
import { execCommand } from '../utils/process/processRunner.ts';

/** Parent to children, in the order of the system's list. */
type ProcessTree = ReadonlyMap<number, readonly number[]>;

/**
 * The whole offspring, nearest generation first. Has to be asked while the root runs: afterwards its
 * children belong to another process. Never fails.
 */
export async function listDescendantPids(rootPid: number): Promise<number[]> {
  // The table may hold 0 as a parent, so a root of 0 would otherwise match the topmost processes.
  if (!Number.isInteger(rootPid) || rootPid <= 0) return [];
  try {
    // Without the await here a rejection would pass by the catch below and reach the caller.
    return await (process.platform === 'win32' ? listOnWindows(rootPid) : listOnUnix(rootPid));
  } catch (error) {
    log.warn(
      `listDescendantPids(${rootPid}) failed: ${getErrorMessage(error)}. Returning empty — orphans will be OS-reaped.`,
    );
    return [];
  }
}

/** Gives how many processes got the signal. One that has gone already is no failure. */
export function sigtermPids(pids: readonly number[]): number {
  return signalPids(pids, 'SIGTERM');
}

/** For those that have not listened. */
export function sigkillPids(pids: readonly number[]): number {
  return signalPids(pids, 'SIGKILL');
}

/**
 * Signals go out in the order given, and a failure for one process doesn't keep the rest from
 * theirs.
 */
function signalPids(pids: readonly number[], signal: 'SIGTERM' | 'SIGKILL'): number {
  let signalled = 0;
  for (const pid of pids) {
    try {
      process.kill(pid, signal);
      // Reached only if kill didn't throw, so refused signals aren't counted.
      signalled += 1;
    } catch (error) {
      if (!hasErrorCode(error, 'ESRCH')) {
        log.debug(`${signal} ${pid} failed: ${getErrorMessage(error)}`);
      }
    }
  }
  return signalled;
}

/**
 * Tries one snapshot by ps, then one pgrep per process, then /proc. The last step is taken only if
 * pgrep is missing; its other failures go up to listDescendantPids, which turns them into an empty
 * list.
 */
async function listOnUnix(rootPid: number): Promise<number[]> {
  try {
    // The equals signs with nothing after them make ps leave out the header.
    const { stdout } = await execCommand('ps', ['-A', '-o', 'pid=,ppid='], QUERY_OPTIONS);
    const tree = readTree(stdout, /^(\d+)\s+(\d+)$/);
    // A table without rows counts as a failure, as it would otherwise look like a root without
    // children. The error thrown below lands in this function's own catch and leads to pgrep.
    if (tree.size > 0) return walkDescendants(tree, rootPid);
    throw new Error(
      `'ps -A -o pid=,ppid=' returned no parseable rows (stdout length=${stdout.length})`,
    );
  } catch (error) {
    log.warn(
      `Unix snapshot via 'ps -A' failed (${getErrorMessage(error)}); falling back to per-pid pgrep BFS`,
    );
  }
  try {
    return await walkByQueries(rootPid, listChildrenByPgrep);
  } catch (error) {
    // Slim containers have neither program.
    if (!hasErrorCode(error, 'ENOENT')) throw error;
    return walkDescendants(await readProcFolder(), rootPid);
  }
}

async function listChildrenByPgrep(pid: number): Promise<number[]> {
  const { stdout, stderr, code } = await execCommand('pgrep', ['-P', String(pid)], {
    ...QUERY_OPTIONS,
    preserveOutputOnError: true,
  });
  // That is how it says that there are no children.
  if (code === 1) return [];
  if (code !== 0) throw new Error(`pgrep ended with ${code}: ${stderr.trim()}`);
  return readPids(stdout);
}

async function readProcFolder(): Promise<ProcessTree> {
  const rows: Array<[number, number]> = [];
  for (const name of await readdir('/proc')) {
    // Only the folders with a number for a name are processes.
    if (!/^\d+$/.test(name)) continue;
    try {
      // For "12 (a) b) S 7 1" the cut after the last parenthesis leaves "S 7 1": the state is
      // skipped and 7 is the parent.
      const stat = await readFile(`/proc/${name}/stat`, 'utf8');
      // The name of the program stands in parentheses and may hold anything.
      const [, parent] = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
      rows.push([Number(name), Number(parent)]);
    } catch {
      // It has just ended.
    }
  }
  return buildTree(rows);
}

/**
 * One snapshot first, then a query for each process. There a failed query yields no children, so
 * only that branch is lost and the walk goes on.
 */
async function listOnWindows(rootPid: number): Promise<number[]> {
  try {
    const stdout = await askPowerShell(
      "Get-CimInstance Win32_Process | Select-Object ProcessId,ParentProcessId | ConvertTo-Csv -NoTypeInformation -Delimiter ','",
    );
    // Both columns come quoted; the header has no digits and so doesn't match.
    const tree = readTree(stdout, /^"(\d+)","(\d+)"$/);
    if (tree.size > 0) return walkDescendants(tree, rootPid);
    throw new Error(
      `Get-CimInstance snapshot returned no parseable rows (stdout length=${stdout.length})`,
    );
  } catch (error) {
    log.warn(
      `Windows snapshot via Get-CimInstance failed (${getErrorMessage(error)}); falling back to per-pid filter BFS`,
    );
  }
  return walkByQueries(rootPid, async pid => {
    try {
      return readPids(
        await askPowerShell(
          `Get-CimInstance Win32_Process -Filter "ParentProcessId=${pid}" | ForEach-Object { $_.ProcessId }`,
        ),
      );
    } catch (error) {
      log.warn(`Windows pid descendant query failed for ${pid}: ${getErrorMessage(error)}`);
      return [];
    }
  });
}

async function askPowerShell(script: string): Promise<string> {
  // A profile could print text of its own into the output that is parsed.
  const args = ['-NoProfile', '-NonInteractive', '-Command', script];
  return (await execCommand('powershell.exe', args, QUERY_OPTIONS)).stdout;
}

/**
 * A blank line becomes 0 by Number and is dropped with everything else that isn't a positive
 * integer.
 */
function readPids(text: string): number[] {
  return text
    .split('\n')
    .map(line => Number(line.trim()))
    .filter(pid => Number.isInteger(pid) && pid > 0);
}

/** Lines of another form, such as a header, are passed over. */
export function readTree(text: string, row: RegExp): ProcessTree {
  return buildTree(
    text.split('\n').flatMap((line): Array<[number, number]> => {
      // The pattern needs the pid as its first group and the parent as its second. It must not
      // carry the g flag, since exec would then start the next line where the last match ended.
      const [, pid, parent] = row.exec(line.trim()) ?? [];
      return pid && parent ? [[Number(pid), Number(parent)]] : [];
    }),
  );
}

function buildTree(rows: ReadonlyArray<readonly [pid: number, parent: number]>): ProcessTree {
  const tree = new Map<number, number[]>();
  for (const [pid, parent] of rows) {
    // Written as negations so that NaN, from a field that couldn't be read, is dropped too. A
    // parent of 0 is kept, a pid of 0 is not.
    if (!(pid > 0) || !(parent >= 0)) continue;
    const children = tree.get(parent);
    if (children) children.push(pid);
    else tree.set(parent, [pid]);
  }
  return tree;
}

/**
 * Goes breadth first, so cutting the list at a limit loses the most distant processes. The root
 * counts as seen from the start, and a loop in the table therefore comes to an end.
 */
export function walkDescendants(tree: ProcessTree, rootPid: number): number[] {
  const seen = new Set([rootPid]);
  const found: number[] = [];
  const queue = [{ pid: rootPid, depth: 0 }];
  // The loop also visits the entries that are pushed while it runs.
  for (const { pid, depth } of queue) {
    if (found.length >= MAX_DESCENDANTS) break;
    // Processes at depth 16 are still listed, but their children aren't looked up.
    if (depth >= MAX_DEPTH) continue;
    for (const child of tree.get(pid) ?? []) {
      if (seen.has(child)) continue;
      // Leaves only the inner loop; the check above then ends the outer one.
      if (found.length >= MAX_DESCENDANTS) break;
      seen.add(child);
      found.push(child);
      queue.push({ pid: child, depth: depth + 1 });
    }
  }
  return found;
}

/**
 * The same walk without a table: it asks for the children of one process at a time, under the same
 * two limits.
 */
async function walkByQueries(
  rootPid: number,
  listChildren: (pid: number) => Promise<number[]>,
): Promise<number[]> {
  const found: number[] = [];
  const queue = [{ pid: rootPid, depth: 0 }];
  for (const { pid, depth } of queue) {
    if (found.length >= MAX_DESCENDANTS) break;
    if (depth >= MAX_DEPTH) continue;
    // Takes only what still fits: with 250 found, at most 6 more.
    for (const child of (await listChildren(pid)).slice(0, MAX_DESCENDANTS - found.length)) {
      found.push(child);
      queue.push({ pid: child, depth: depth + 1 });
    }
  }
  return found;
}

export const MAX_DESCENDANTS = 256;
export const MAX_DEPTH = 16;
/**
 * Holds for each command and not for the whole listing, so a walk by single queries can take many
 * times as long.
 */
const QUERY_TIMEOUT_MS = 3_000;
const SNAPSHOT_MAXBUFFER_BYTES = 8 * 1024 * 1024;
const QUERY_OPTIONS = { timeout: QUERY_TIMEOUT_MS, maxBuffer: SNAPSHOT_MAXBUFFER_BYTES };

const log = createDebugLogger('MCP');
