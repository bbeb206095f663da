/** Where the companion of an editor says how it can be reached. */
import { readdir, stat, unlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { Storage } from '../config/storage/storage.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { openRegularFile } from '../utils/files/regularFile.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import { readText } from '../utils/json/members.ts';
import { parseJson } from '../utils/json/parseJson.ts';
import { getRealPath, isSubpath } from '../utils/paths/paths.ts';
import { isPidAlive } from '../utils/process/processIdentity.ts';
import type { IdeInfo } from './ideDetection.ts';

export interface IdeConnectionConfig {
  port?: number;
  /** One or several folders, as `parseWorkspacePathEnv` reads them. */
  workspacePath?: string;
  authToken?: string;
  /** The process that owns the file. */
  ppid?: number;
  ideInfo?: Partial<IdeInfo>;
}

export interface StdioConfig {
  command: string;
  args: string[];
}

type Environment = Readonly<Record<string, string | undefined>>;

/** Whether it is worth to look for a companion at all. */
export async function hasCompanionSign(env: Environment = process.env): Promise<boolean> {
  if (COMPANION_VARIABLES.some(name => env[name])) return true;
  const names = await readdir(Storage.getGlobalIdeDir()).catch(() => []);
  return names.some(name => CONNECTION_FILE.test(name));
}

export function getStdioConfigFromEnv(env: Environment = process.env): StdioConfig | undefined {
  const command = env['TARN_CODE_IDE_SERVER_STDIO_COMMAND'];
  if (!command) return undefined;
  return { command, args: readStdioArguments(env['TARN_CODE_IDE_SERVER_STDIO_ARGS']) };
}

function readStdioArguments(text: string | undefined): string[] {
  if (!text) return [];
  try {
    const value: unknown = JSON.parse(text);
    if (Array.isArray(value)) return value.map(String);
    log.error('TARN_CODE_IDE_SERVER_STDIO_ARGS must be a JSON array string.');
  } catch (error) {
    log.error('Failed to parse TARN_CODE_IDE_SERVER_STDIO_ARGS:', error);
  }
  return [];
}

/** Files in the temporary folder, by the editor's process or by the port that it has announced. */
export async function getLegacyConnectionConfig(
  idePid: number | undefined,
  port: string | undefined,
): Promise<{ config: IdeConnectionConfig; source: 'pid' | 'env-port' } | undefined> {
  const candidates = [
    ...(idePid ? [{ id: String(idePid), source: 'pid' as const }] : []),
    ...(port && /^\d+$/.test(port) ? [{ id: port, source: 'env-port' as const }] : []),
  ];
  for (const { id, source } of candidates) {
    const config = await readConnectionFile(path.join(tmpdir(), `tarn-code-ide-server-${id}.json`));
    if (config) return { config, source };
  }
  return undefined;
}

/** All that companions have left in the user's folder. What belongs to nobody any more is removed. */
export async function getAllConnectionConfigs(
  folder = Storage.getGlobalIdeDir(),
): Promise<IdeConnectionConfig[]> {
  const names = await readdir(folder).catch(() => []);
  const configs: IdeConnectionConfig[] = [];
  for (const name of names.filter(it => CONNECTION_FILE.test(it)).sort()) {
    const file = path.join(folder, name);
    const config = await readConnectionFile(file);
    if (!config || (await cleanupStaleLockFile(name, file, config))) continue;
    configs.push({ port: Number.parseInt(name, 10), ...config });
  }
  return configs;
}

/** Tells whether the file was deleted. In doubt it stays. */
export async function cleanupStaleLockFile(
  name: string,
  file: string,
  { ppid, workspacePath }: IdeConnectionConfig,
): Promise<boolean> {
  try {
    let reason: string | undefined;
    if (ppid !== undefined)
      reason = !isPidAlive(ppid) ? `process ${ppid} no longer exists` : undefined;
    else if (workspacePath) {
      const folders = parseWorkspacePathEnv(workspacePath);
      const isThere = await Promise.all(folders.map(it => stat(it).catch(() => undefined)));
      const areGone = folders.length > 0 && isThere.every(it => !it);
      reason = areGone ? `workspace ${workspacePath} does not exist` : undefined;
    }
    if (!reason) return false;
    log.debug(`[cleanupStaleLockFiles] Removing lock file ${name}: ${reason}`);
    await unlink(file);
    return true;
  } catch (error) {
    log.debug(`[cleanupStaleLockFiles] Error checking lock file ${name}:`, error);
    return false;
  }
}

/**
 * Whoever could plant such a file would become the editor, and say whether the project is trusted. So
 * only this user's own count, that nobody else can write.
 */
async function readConnectionFile(file: string): Promise<IdeConnectionConfig | undefined> {
  try {
    const handle = await openRegularFile(file);
    try {
      const { uid, mode, size } = await handle.stat();
      const isOwn = !process.getuid || (uid === process.getuid() && (mode & 0o022) === 0);
      if (!isOwn || size > MAX_FILE_BYTES) return undefined;
      return readConfig(parseJson(await handle.readFile('utf8')));
    } finally {
      await handle.close();
    }
  } catch {
    return undefined;
  }
}

function readConfig(value: unknown): IdeConnectionConfig | undefined {
  if (!isRecord(value)) return undefined;
  const port = readNumber(value['port'], 65_535);
  const ppid = readNumber(value['ppid'], 2 ** 31);
  const workspacePath = readText(value, 'workspacePath');
  const authToken = readText(value, 'authToken');
  const name = readText(value['ideInfo'], 'name');
  const displayName = readText(value['ideInfo'], 'displayName');
  return {
    ...(port && { port }),
    ...(ppid && { ppid }),
    ...(workspacePath !== undefined && { workspacePath }),
    ...(authToken && { authToken }),
    ...(name && displayName && { ideInfo: { name, displayName } }),
  };
}

function readNumber(value: unknown, max: number): number | undefined {
  const number = typeof value === 'string' ? Number(value) : value;
  return typeof number === 'number' && Number.isInteger(number) && number > 0 && number <= max
    ? number
    : undefined;
}

/** Whether this process works in a folder that the editor has open. */
export function validateWorkspacePath(
  workspacePath: string | undefined,
  cwd: string,
): { isValid: boolean; error?: string } {
  if (workspacePath === undefined) return { isValid: false, error: NO_COMPANION };
  if (workspacePath === '') {
    return {
      isValid: false,
      error: 'To use this feature, please open a workspace folder in your IDE and try again.',
    };
  }
  const folders = parseWorkspacePathEnv(workspacePath);
  const place = getRealPath(cwd);
  if (folders.some(folder => isSubpath(getRealPath(folder), place))) return { isValid: true };
  return {
    isValid: false,
    error: `Directory mismatch. Tarn Code is running in a different location than the open workspace in the IDE. Please run the CLI from one of the following directories: ${folders.join(', ')}`,
  };
}

/** A JSON list, or a list as search paths are written. */
export function parseWorkspacePathEnv(text: string): string[] {
  const value = text.trimStart().startsWith('[') ? parseJson(text) : undefined;
  const isList = Array.isArray(value) && value.every(it => typeof it === 'string');
  const folders: string[] = isList ? value : text.split(path.delimiter);
  return folders.filter(folder => folder !== '' && path.isAbsolute(folder));
}

export const NO_COMPANION =
  'Failed to connect to IDE companion extension. Please ensure the extension is running. To install the extension, run /ide install.';

const COMPANION_VARIABLES = [
  'TARN_CODE_IDE_SERVER_STDIO_COMMAND',
  'TARN_CODE_IDE_SERVER_PORT',
  'TARN_CODE_IDE_WORKSPACE_PATH',
];
const CONNECTION_FILE = /^\d+\.json$/;
const MAX_FILE_BYTES = 64 * 1024;
const log = createDebugLogger('IDE');
