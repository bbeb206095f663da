import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import {
  HiddenArgumentError,
  redactMcpServers,
  restoreMcpServer,
  restoreRedactedMcpServersSetting,
} from '../../../config/mcpServers/redactedServers.ts';
import { getNestedProperty } from '../../../config/settings/nestedSettings.ts';
import {
  type EntryWrite,
  type LoadedSettings,
  SettingScope,
} from '../../../config/settings/settings.ts';
import { findExpectedKind } from '../../../config/settings/valueKinds.ts';
import {
  LIVE_WEB_SHELL_SETTINGS,
  SECURITY_SENSITIVE_SETTINGS,
  TUI_ONLY_SETTINGS,
  WEB_SHELL_SETTINGS,
} from '../../../config/settingsSchema/clientKeyLists.ts';
import {
  getDialogSettingKeys,
  WORKSPACE_RESTRICTED_SETTING_KEYS,
} from '../../../config/settingsSchema/keyLists.ts';
import { getSettingDefinition } from '../../../config/settingsSchema/settingsSchema.ts';
import { RequestError } from '../../http/requestParsing.ts';

export const WIRE_SCOPES = {
  user: SettingScope.User,
  workspace: SettingScope.Workspace,
} as const;
export type WireScope = keyof typeof WIRE_SCOPES;

export function parseWireScope(value: unknown): WireScope {
  if (value === 'user' || value === 'workspace') return value;
  throw new RequestError('`scope` must be "user" or "workspace"', 'invalid_scope');
}

/** What clients may read and write here. */
export function getAllowedKeys(includeLiveVoice = false): ReadonlySet<string> {
  const ofDialog = getDialogSettingKeys().filter(
    key => !TUI_ONLY_SETTINGS.has(key) && !SECURITY_SENSITIVE_SETTINGS.has(key),
  );
  const ofVoice = includeLiveVoice ? LIVE_WEB_SHELL_SETTINGS : [];
  return new Set([...ofDialog, ...WEB_SHELL_SETTINGS, ...ofVoice]);
}

export function assertWritable(scope: WireScope, key: unknown, value: unknown): string {
  if (typeof key !== 'string' || !getAllowedKeys().has(key)) {
    throw new RequestError(`There is no setting ${JSON.stringify(key)} here`, 'invalid_setting');
  }
  if (scope === 'workspace' && WORKSPACE_RESTRICTED_SETTING_KEYS.includes(key)) {
    throw new RequestError(
      `Setting "${key}" is not honored from workspace scope; set it at user scope instead`,
      'workspace_restricted_setting',
    );
  }
  const definition = getSettingDefinition(key);
  const expected = value !== null && definition && findExpectedKind(definition, value);
  if (expected) throw new RequestError(`"${key}" must be ${expected}`, 'invalid_value');
  return key;
}

export interface McpServerMutation {
  operation: 'set' | 'remove';
  name: string;
}

/** Changes one server of the map, where several clients may change others. */
export function parseMcpServerMutation(key: string, value: unknown): McpServerMutation | undefined {
  if (value === undefined) return undefined;
  if (key !== 'mcpServers' || !isRecord(value)) {
    throw new RequestError('mcpServerMutation is only valid for mcpServers');
  }
  const { operation, name } = value;
  const isOperation = operation === 'set' || operation === 'remove';
  if (!isOperation || typeof name !== 'string' || !name.trim()) {
    throw new RequestError('mcpServerMutation requires a valid operation and name');
  }
  return { operation, name: assertServerName(name) };
}

/** Under these names an entry would be lost, or change every object. */
export function assertServerName(name: unknown): string {
  const isText = typeof name === 'string' && name !== '';
  if (!isText) {
    throw invalidName('Server name is required and must be a non-empty string');
  }
  if (name.length > MAX_SERVER_NAME_LENGTH) {
    throw invalidName(`Server name exceeds ${MAX_SERVER_NAME_LENGTH}-character limit`);
  }
  if (['__proto__', 'constructor', 'prototype'].includes(name)) {
    throw invalidName('Server name must not be a reserved property name');
  }
  return name;
}

/** What is written of tool servers, with the secrets that the client has only seen hidden. */
export function prepareServersWrite(
  scope: SettingScope,
  value: unknown,
  mutation?: McpServerMutation,
): EntryWrite {
  if (!mutation) {
    const change = (present: unknown) =>
      value === null
        ? undefined
        : restoreHidden(() => restoreRedactedMcpServersSetting(value, present));
    return { scope, path: ['mcpServers'], change };
  }
  const { operation, name } = mutation;
  const server = isRecord(value) ? value : {};
  const change = (present: unknown) =>
    operation === 'set' ? restoreHidden(() => restoreMcpServer(server, present)) : undefined;
  return { scope, path: ['mcpServers', name], change };
}

/** A client that has seen an argument hidden must not change what stands around it. */
export function restoreHidden<Result>(restore: () => Result): Result {
  try {
    return restore();
  } catch (error) {
    if (!(error instanceof HiddenArgumentError)) throw error;
    throw new RequestError(error.message, 'hidden_secret');
  }
}

/** What clients get to see of a value. */
export function toPublicValue(key: string, value: unknown): unknown {
  return key === 'mcpServers' ? redactMcpServers(value) : value;
}

export function readPublicValue(
  settings: LoadedSettings,
  scope: SettingScope,
  key: string,
): unknown {
  return toPublicValue(key, getNestedProperty(settings.forScope(scope).originalSettings, key));
}

/** What counts, as the files say it: a reference in them may stand for a key. */
export function readEffectiveValue(settings: LoadedSettings, key: string): unknown {
  const { system, workspace, user, systemDefaults, merged, isTrusted } = settings;
  const files = [system, ...(isTrusted ? [workspace] : []), user, systemDefaults];
  const written = files.map(file => getNestedProperty(file.originalSettings, key));
  const value = getNestedProperty(merged, key);
  if (key !== 'mcpServers') {
    const hasReference = JSON.stringify(written).includes('$');
    return hasReference ? written.find(each => each !== undefined) : value;
  }
  const servers = Object.keys(isRecord(value) ? value : {}).map(name => {
    const source = written.find(each => isRecord(each) && Object.hasOwn(each, name));
    return [name, isRecord(source) ? source[name] : undefined];
  });
  return redactMcpServers(Object.fromEntries(servers));
}

function invalidName(message: string): RequestError {
  return new RequestError(message, 'invalid_server_name');
}

const MAX_SERVER_NAME_LENGTH = 256;
