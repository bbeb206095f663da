/*
 * Works out which process is the editor around this terminal by climbing from this process through
 * its ancestors. On Unix it asks ps for one process at a time and stops at the first shell; on
 * Windows it fetches the whole table once and counts from the top of the chain. A program that
 * fails or takes too long yields an empty text, which both ways turn into a shorter climb instead
 * of an error.
 */
import path from 'node:path';
import { isRecord } from '../utils/json/isRecord.ts';
import { parseJson } from '../utils/json/parseJson.ts';
import { execCommand } from '../utils/process/processRunner.ts';

/** The process taken for the editor in whose terminal this one runs. */
export interface IdeProcessInfo {
  pid: number;
  /** The full command line, possibly empty. */
  command: string;
}

interface ProcessRow {
  pid: number;
  /** 0 when not known. */
  parentPid: number;
  /**
   * Compared with SHELLS on Unix; the Windows way goes by position and ignores it.
   */
  name: string;
  command: string;
}

/** Never fails: without an answer of the system it is the process reached last. */
export function getIdeProcessInfo(): Promise<IdeProcessInfo> {
  return process.platform === 'win32'
    ? getIdeProcessInfoForWindows()
    : getIdeProcessInfoForUnix(getProcessInfo);
}

/** An editor starts a helper for its terminals, and that starts the shell. */
export async function getIdeProcessInfoForUnix(
  read: (pid: number) => Promise<ProcessRow>,
  ownPid = process.pid,
): Promise<IdeProcessInfo> {
  let current = await read(ownPid);
  for (let depth = 0; depth < MAX_TRAVERSAL_DEPTH; depth++) {
    // Example: 500 (node), 400 (zsh), 300 (helper), 200 (editor). 500 is no shell, 400 is, so its
    // parent 300 and grandparent 200 are read, and 200 is the answer. If 300 hung directly under
    // process 1, 300 itself would be.
    if (SHELLS.has(current.name)) {
      const parent = await read(current.parentPid);
      const grandparent = parent.parentPid > 1 ? await read(parent.parentPid) : parent;
      return { pid: grandparent.pid, command: grandparent.command };
    }
    // 1 is the system's first process and 0 means unknown; neither is worth climbing to.
    if (current.parentPid <= 1) break;
    current = await read(current.parentPid);
  }
  return { pid: current.pid, command: current.command };
}

export async function getProcessInfo(pid: number): Promise<ProcessRow> {
  // The equals signs leave the headings empty, so the output is just the row.
  const output = await run('ps', ['-o', 'ppid=,command=', '-p', String(pid)]);
  const [parent = '', ...rest] = output.trim().split(/\s+/);
  if (!parent) return { pid, parentPid: 0, name: '', command: '' };
  // Cut from the output rather than joined from the words, so spaces within the command line stay
  // as they are. From "  812 -zsh" come parent 812, command "-zsh" and name "zsh".
  const command = output.trim().slice(parent.length).trim();
  const parentPid = /^\d+$/.test(parent) ? Number(parent) : 1;
  // A login shell has a dash before its name.
  const name = path.basename(rest[0] ?? '').replace(/^-/, '');
  return { pid, parentPid, name, command };
}

async function getIdeProcessInfoForWindows(): Promise<IdeProcessInfo> {
  return findIdeInTable(await getProcessTableWindows(), process.pid);
}

/** Two below the topmost ancestor: above it are only the system's own. */
export function findIdeInTable(
  table: ReadonlyMap<number, ProcessRow>,
  ownPid: number,
): IdeProcessInfo {
  const chain: ProcessRow[] = [];
  let row = table.get(ownPid);
  // The limit also ends a circle, which is possible because Windows reuses process numbers and a
  // parent's number may by now belong to a descendant.
  while (row && chain.length < MAX_TRAVERSAL_DEPTH) {
    chain.push(row);
    row = row.parentPid === 0 ? undefined : table.get(row.parentPid);
  }
  // The chain runs from this process upwards. For 900, 800, 700, 600, 500 the third from the end
  // is 700. With fewer than three entries the topmost is taken.
  const ide = chain.length >= 3 ? chain.at(-3) : chain.at(-1);
  return ide ? { pid: ide.pid, command: ide.command } : { pid: ownPid, command: '' };
}

async function getProcessTableWindows(): Promise<Map<number, ProcessRow>> {
  const script =
    'Get-CimInstance Win32_Process | Select-Object ProcessId,ParentProcessId,Name,CommandLine | ConvertTo-Json -Compress';
  const value = parseJson(
    await run('powershell', ['-NoProfile', '-NonInteractive', '-Command', script]),
  );
  // ConvertTo-Json writes a single process as a bare object, hence the wrapping.
  const rows = (Array.isArray(value) ? value : [value]).filter(isRecord);
  return new Map(
    rows.flatMap(({ ProcessId: pid, ParentProcessId: parent, Name: name, CommandLine: command }) =>
      typeof pid === 'number'
        ? [
            [
              pid,
              {
                pid,
                parentPid: typeof parent === 'number' ? parent : 0,
                name: typeof name === 'string' ? name : '',
                command: typeof command === 'string' ? command : '',
              },
            ] as const,
          ]
        : [],
    ),
  );
}

async function run(program: string, args: string[]): Promise<string> {
  // The Windows table holds the command line of each process and can grow large, so the buffer is
  // 10 MiB.
  const options = { maxBuffer: 10 * 1024 * 1024, timeout: PROGRAM_LIMIT_MS };
  return await execCommand(program, args, options).then(
    ({ stdout }) => stdout,
    () => '',
  );
}

const SHELLS: ReadonlySet<string> = new Set([
  'zsh',
  'bash',
  'sh',
  'tcsh',
  'csh',
  'ksh',
  'fish',
  'dash',
]);
const MAX_TRAVERSAL_DEPTH = 32;
const PROGRAM_LIMIT_MS = 5_000;
