import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { Storage } from '../../config/storage/storage.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { FatalConfigError } from '../../utils/errors/fatalErrors.ts';

/** What a variable says that may hold a switch or a path. */
export interface EnvPath {
  isSwitch: boolean;
  /** The switch in lower case, or an absolute path; absent when there is neither. */
  value?: string;
  /** Only a switch can disable. */
  isDisabled: boolean;
}

export function resolvePathFromEnv(raw: string | undefined): EnvPath {
  const text = raw?.trim();
  if (!text) return NOTHING;
  const word = text.toLowerCase();
  if (['0', 'false', '1', 'true'].includes(word)) {
    return { isSwitch: true, value: word, isDisabled: word === '0' || word === 'false' };
  }
  const path = expandHome(text);
  return path === undefined
    ? NOTHING
    : { isSwitch: false, value: resolve(path), isDisabled: false };
}

/** Whether a file takes the place of the built-in instructions. */
export function isSystemMdActive(): boolean {
  return getSystemMdPath() !== undefined;
}

/** The text that replaces the built-in instructions, if the user has asked for one. */
export function readSystemMd(): string | undefined {
  const path = getSystemMdPath();
  if (path === undefined) return undefined;
  if (!existsSync(path)) throw new FatalConfigError(`missing system prompt file '${path}'`);
  return readFileSync(path, 'utf8');
}

/** The text that replaces the sentence which introduces the model. */
export function resolveCoreIdentityOverride(): string | undefined {
  const raw = process.env['TARN_SYSTEM_IDENTITY_MD'];
  if (!raw?.trim()) return undefined;
  const { isSwitch, value: path } = resolvePathFromEnv(raw);
  if (isSwitch) return undefined;
  if (!path) throw new FatalConfigError(`failed to resolve system identity path '${raw.trim()}'`);
  if (!existsSync(path)) throw new FatalConfigError(`missing system identity file '${path}'`);
  const text = readFileSync(path, 'utf8').trimEnd();
  if (!text) throw new FatalConfigError(`empty system identity file '${path}'`);
  return text;
}

function getSystemMdPath(): string | undefined {
  const { isSwitch, value, isDisabled } = resolvePathFromEnv(process.env['TARN_SYSTEM_MD']);
  if (isDisabled) return undefined;
  return isSwitch ? join(Storage.getGlobalTarnDir(), 'system.md') : value;
}

function expandHome(path: string): string | undefined {
  if (path !== '~' && !path.startsWith('~/')) return path;
  try {
    return join(homedir(), path.slice(1));
  } catch {
    debugLogger.warn(`Could not resolve home directory for path: ${path}`);
    return undefined;
  }
}

const NOTHING: EnvPath = { isSwitch: false, isDisabled: false };

const debugLogger = createDebugLogger('PROMPTS');
