import { createHash } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJsoncObject } from '../../utils/jsoncEditor.ts';
import type { SettingsRecord } from '../settings/nestedSettings.ts';
import { isTrustLevel, type TrustConfig, type TrustLevel } from './trustRules.ts';

/** What the daemon has read of the trust policy, as one whole with a revision of its own. */
export interface TrustPolicyInputs {
  folderTrustEnabled: boolean;
  /** The editor's verdict on the folder that the process runs in. */
  ideTrust?: boolean;
  trustedFolders: TrustConfig;
  settingsError?: PolicyError;
  trustedFoldersError?: PolicyError;
}

export interface TrustPolicySnapshot extends TrustPolicyInputs {
  revision: string;
}

export interface PolicyError {
  code: 'trust_policy_invalid' | 'trust_policy_unreadable';
  path: string;
  message: string;
}

export interface JsonObjectRead {
  value?: SettingsRecord;
  missing?: true;
  error?: PolicyError;
}

/**
 * Tries again for a moment, because the file may just be written. A missing file is only waited for
 * when asked: it may be on its way through a rename.
 */
export async function readJsonObject(
  path: string,
  maxBytes: number,
  requireRegularFile: boolean,
  retryMissing = false,
): Promise<JsonObjectRead> {
  let result: JsonObjectRead = { missing: true };
  for (const delay of RETRY_DELAYS_MS) {
    if (delay > 0) await sleep(delay);
    result = await readJsonObjectOnce(path, maxBytes, requireRegularFile);
    if (result.missing ? !retryMissing : !result.error) return result;
  }
  return result;
}
const RETRY_DELAYS_MS = [0, 50, 200];

/** Reads `security.folderTrust.enabled` from one settings file. Empty when the file says nothing. */
export function folderTrustSetting(
  settings: SettingsRecord | undefined,
  path: string,
): { value?: boolean; error?: PolicyError } {
  const security = settings?.['security'];
  if (security === undefined) return {};
  if (!isRecord(security)) return invalid(path, '`security` must be an object.');
  const folderTrust = security['folderTrust'];
  if (folderTrust === undefined) return {};
  if (!isRecord(folderTrust)) {
    return invalid(path, '`security.folderTrust` must be an object.');
  }
  const enabled = folderTrust['enabled'];
  if (enabled === undefined) return {};
  return typeof enabled === 'boolean'
    ? { value: enabled }
    : invalid(path, '`security.folderTrust.enabled` must be a boolean.');
}

/** All rules or none: with one of them lost, the rest could say something else. */
export function parseTrustedFolders(
  content: SettingsRecord | undefined,
  path: string,
): { config: TrustConfig; error?: PolicyError } {
  const config: Record<string, TrustLevel> = {};
  for (const [folder, level] of Object.entries(content ?? {})) {
    if (!isTrustLevel(level)) {
      return { config: {}, ...invalid(path, `Invalid trust level for ${JSON.stringify(folder)}.`) };
    }
    config[folder] = level;
  }
  return { config };
}

/** Changes when a decision may change, not when the user reorders the file or edits a comment. */
export function semanticRevision(inputs: TrustPolicyInputs): string {
  const meaning = {
    folderTrustEnabled: inputs.folderTrustEnabled,
    ideTrust: inputs.ideTrust ?? null,
    trustedFolders: Object.entries(inputs.trustedFolders).sort(([a], [b]) => a.localeCompare(b)),
    settingsError: inputs.settingsError?.code ?? null,
    trustedFoldersError: inputs.trustedFoldersError?.code ?? null,
  };
  return createHash('sha256').update(JSON.stringify(meaning)).digest('hex');
}

async function readJsonObjectOnce(
  path: string,
  maxBytes: number,
  requireRegularFile: boolean,
): Promise<JsonObjectRead> {
  try {
    if (requireRegularFile && !(await stat(path)).isFile()) {
      return unreadable(path, 'Not a regular file.');
    }
    const content = await readFile(path);
    if (content.length > maxBytes) return unreadable(path, `Larger than ${maxBytes} bytes.`);
    try {
      return { value: parseJsoncObject(content.toString('utf8')) };
    } catch (error) {
      return invalid(path, getErrorMessage(error));
    }
  } catch (error) {
    return hasErrorCode(error, 'ENOENT')
      ? { missing: true }
      : unreadable(path, getErrorMessage(error));
  }
}

function invalid(path: string, message: string): { error: PolicyError } {
  return { error: { code: 'trust_policy_invalid', path, message } };
}

function unreadable(path: string, message: string): { error: PolicyError } {
  return { error: { code: 'trust_policy_unreadable', path, message } };
}
