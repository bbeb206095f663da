/**
 * The network of a sandbox stays open, so it gets the keys that its session uses and no others. Files of the
 * user that hold more are covered by copies without them.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { getOAuthCredentialsPath } from '@tarn-code/core/engine/oauth/oauthCredentials';
import { getMcpOAuthTokensPath } from '@tarn-code/core/mcp/oauth/mcpOAuthTokenStorage';
import { AuthType } from '@tarn-code/core/models/authType';
import { resolveCliGenerationConfig } from '@tarn-code/core/models/generationConfig';
import { DEFAULT_ENV_KEYS } from '@tarn-code/core/models/providerLookup';
import { ALL_PROVIDERS } from '@tarn-code/core/models/providerSetup/providerCatalogue';
import { isInternalSecretEnvVar } from '@tarn-code/core/runtime/envKeys';
import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import type { CliArgs } from '../config/options/parseArguments.ts';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { getUserSettingsPath } from '../config/settings/settingsPaths.ts';
import { parseJsoncObject } from '../utils/jsoncEditor.ts';
import { collectReferences } from './sandboxEnvironment.ts';
import type { SandboxMount } from './sandboxMount.ts';

export interface SandboxKeys {
  /** Names of variables that hold keys of other providers. */
  unused: ReadonlySet<string>;
  usesAccount: boolean;
  servers: readonly string[];
}

export function findSandboxKeys(settings: LoadedSettings, argv: CliArgs): SandboxKeys {
  const { merged } = settings;
  const { authType, generationConfig } = resolveCliGenerationConfig({ argv, settings: merged });
  const entries = Object.values(merged.modelProviders ?? {}).flat();
  // Models for side tasks are named in several settings, with or without their provider.
  const { modelProviders: _, ...others } = merged;
  const texts = JSON.stringify(others);
  const used = new Set([
    generationConfig.apiKeyEnvKey,
    authType && DEFAULT_ENV_KEYS[authType],
    ...entries.filter(({ id }) => id && texts.includes(id)).map(({ envKey }) => envKey),
    ...collectReferences(settings),
  ]);
  const known = [...ALL_PROVIDERS, ...entries].flatMap(({ envKey }) =>
    typeof envKey === 'string' ? [envKey] : [],
  );
  return {
    unused: new Set([...known, ...Object.values(DEFAULT_ENV_KEYS)].filter(name => !used.has(name))),
    usesAccount: authType === AuthType.TARN_OAUTH,
    servers: Object.keys(merged.mcpServers ?? {}),
  };
}

/**
 * `folder` gets the copies. The sandbox of macOS can only close files: without a folder, those of which the
 * session needs nothing.
 */
export function coverUnusedKeys(keys: SandboxKeys, folder?: string): SandboxMount[] {
  if (folder) mkdirSync(folder, { recursive: true, mode: 0o700 });
  const home = Storage.getGlobalTarnDir();
  const covers = new Map<string, (text: string) => string>([
    [join(home, '.env'), text => removeLines(text, keys.unused)],
    [getUserSettingsPath(), text => removeVariables(text, keys.unused)],
    [getMcpOAuthTokensPath(), text => keepEntries(text, keys.servers)],
    ...(keys.usesAccount ? [] : [[getOAuthCredentialsPath(), () => '{}'] as const]),
    // What was there before a change, or was broken.
    ...readdirSync(home)
      .filter(name =>
        /^(?:settings\.json|\.env|[\w-]*(?:credentials|tokens)\.json)[.~-]/.test(name),
      )
      .map(name => [join(home, name), () => ''] as const),
  ]);
  return [...covers].flatMap(([to, cover], index): SandboxMount[] => {
    const text = readTextIfPresent(to);
    if (text === undefined) return [];
    const rest = cover(text);
    if (!folder) return rest === '' || rest === '{}' ? [{ kind: 'empty', to }] : [];
    const from = join(folder, String(index));
    writeFileSync(from, rest, { mode: 0o600 });
    return [{ kind: 'bind', from, to, isReadOnly: true }];
  });
}

/** Such as `export OPENAI_API_KEY=...`. */
function removeLines(text: string, names: ReadonlySet<string>): string {
  return text
    .split('\n')
    .filter(line => !isClosed(/^\s*(?:export\s+)?([\w.-]+)\s*[=:]/.exec(line)?.[1] ?? '', names))
    .join('\n');
}

function removeVariables(text: string, names: ReadonlySet<string>): string {
  // Chats are served outside, with the keys of their bots.
  const { channels, ...settings } = parseJsoncObject(text);
  const { env } = settings;
  if (!isRecord(env)) return channels === undefined ? text : JSON.stringify(settings, null, 2);
  const kept = Object.entries(env).filter(([name]) => !isClosed(name, names));
  return JSON.stringify({ ...settings, env: Object.fromEntries(kept) }, null, 2);
}

/** With the token of the daemon, a program would have it work outside. */
function isClosed(name: string, unused: ReadonlySet<string>): boolean {
  return unused.has(name) || isInternalSecretEnvVar(name);
}

/** What is encrypted can't be read apart, and stays when any server may need it. */
function keepEntries(text: string, names: readonly string[]): string {
  const content = parseJson(text);
  if (names.length === 0 || !isRecord(content)) return '{}';
  const { entries } = content;
  if (!isRecord(entries)) return text;
  const kept = Object.entries(entries).filter(([name]) => names.includes(name));
  return JSON.stringify({ ...content, entries: Object.fromEntries(kept) });
}
