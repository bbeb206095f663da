/** The folder of an arena, in which others can read how it goes and stop an agent. */
import { existsSync } from 'node:fs';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { atomicWriteJSON } from '../../utils/files/atomicWrite.ts';
import { readText } from '../../utils/json/members.ts';
import { parseJsonObject } from '../../utils/json/parseJson.ts';

export interface ArenaModel {
  modelId: string;
  authType?: string;
  displayName?: string;
}

/** What `config.json` says of the whole arena. */
export interface ArenaRecord {
  arenaSessionId: string;
  sourceRepoPath: string;
  worktreeNames: string[];
  createdAt: number;
}

export interface AgentStatusFile {
  agentId: string;
  modelId: string;
  status: string;
  startedAt: number;
  updatedAt: number;
  worktreePath: string;
  stats: object;
  error?: string;
}

export type ControlSignalType = 'cancel';

/** As part of a file name on every system. */
export function toSafeId(id: string): string {
  // Turns `a/b:c` into `a_b_c`, and two dots into two underscores, so no id leads out of the
  // folder. Different ids can end up the same: `validateStartOptions` refuses such models.
  return id.replaceAll(/[^\w.-]/g, '_').replaceAll('..', '__');
}

/** Short, and not the name of anything that is there. */
export function deriveWorktreeDirName(baseDir: string, sessionId: string): string {
  // `12345678-abcd-…` gives `12345678`, then `12345678-2` if that exists. The name is only looked
  // up, not reserved, until somebody creates the folder.
  const short = sessionId.replaceAll('-', '').slice(0, 8);
  let name = short;
  for (let number = 2; existsSync(join(baseDir, name)); number++) name = `${short}-${number}`;
  return name;
}

export async function writeStatusFiles(
  folder: string,
  record: ArenaRecord,
  statuses: readonly AgentStatusFile[],
): Promise<void> {
  const agentsFolder = join(folder, 'agents');
  await mkdir(agentsFolder, { recursive: true });
  // A failure here reaches the caller, while one at `config.json` below is just logged.
  for (const status of statuses) {
    await atomicWriteJSON(join(agentsFolder, `${toSafeId(status.agentId)}.json`), status);
  }
  // Without agents `config.json` stays as it is.
  if (statuses.length === 0) return;
  const file = join(folder, 'config.json');
  try {
    // What others have put into the file is kept, apart from the keys set here. `agents` is
    // replaced as a whole, so it holds exactly the agents passed in.
    const known = parseJsonObject(await readFile(file, 'utf8').catch(() => ''));
    const agents = Object.fromEntries(statuses.map(status => [status.agentId, status]));
    await atomicWriteJSON(file, { ...known, ...record, updatedAt: Date.now(), agents });
  } catch (error) {
    logger.warn('Failed to write consolidated status to config.json:', error);
  }
}

export async function writeControlSignal(
  folder: string,
  agentId: string,
  type: ControlSignalType,
  reason: string,
): Promise<void> {
  // The caller does not learn of a failure; it is found in the log.
  try {
    await mkdir(join(folder, 'control'), { recursive: true });
    const signal = { type, reason, timestamp: Date.now() };
    // Written in place, so a reader can meet half a file. `takeControlSignal` is prepared for
    // that.
    await writeFile(getControlPath(folder, agentId), JSON.stringify(signal, null, 2));
  } catch (error) {
    logger.warn(`A signal for ${agentId} could not be written:`, error);
  }
}

/** Each signal is taken once. */
export async function takeControlSignal(
  folder: string,
  agentId: string,
): Promise<{ type: string; reason: string } | undefined> {
  const path = getControlPath(folder, agentId);
  try {
    const signal = parseJsonObject(await readFile(path, 'utf8'));
    // It may be half written.
    const type = readText(signal, 'type');
    // The file stays where it is, so a later look can read it once it is complete.
    if (type === undefined) return undefined;
    // Removed before the signal is handed on. If that fails, the signal is not returned, and so it
    // is not acted on twice.
    await rm(path, { force: true });
    return { type, reason: readText(signal, 'reason') ?? '' };
  } catch (error) {
    // No file is the normal case, as there is mostly no signal, and would only fill the log.
    if (!hasErrorCode(error, 'ENOENT')) logger.warn(`${path} can't be read:`, error);
    return undefined;
  }
}

function getControlPath(folder: string, agentId: string): string {
  return join(folder, 'control', `${toSafeId(agentId)}.json`);
}

const logger = createDebugLogger('ARENA');
