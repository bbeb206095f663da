/**
 * The values that an extension asks its user for. They lie in its own folder and go with it; of secrets
 * there is only the name under which the keychain has them.
 */
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Storage } from '../config/storage/storage.ts';
import { HybridTokenStorage } from '../secrets/hybridTokenStorage.ts';
import { rememberUsedKeys } from '../secrets/usedKeys.ts';
import { hasErrorCode } from '../utils/errors/errors.ts';
import { atomicWriteFile, atomicWriteJSON } from '../utils/files/atomicWrite.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import { readText } from '../utils/json/members.ts';
import { parseJson } from '../utils/json/parseJson.ts';
import { canonicalizeWorkspacePath } from '../utils/paths/paths.ts';
import { parseEnvText } from '../utils/text/envText.ts';
import { hashText } from './extensionId.ts';
import type { ExtensionSetting } from './extensionRecord.ts';

/**
 * Keyed by the `envVar` of a setting, not by its name.
 */
type Values = Record<string, string>;

/** For everybody, or for one folder alone. */
export type SettingPlace = { scope: 'user' } | { scope: 'workspace'; workspacePath: string };

/** What the programs of the extension find in their environment. `folder` is that of the install. */
export async function getEnvContents(
  folder: string,
  settings: readonly ExtensionSetting[],
  workspacePath: string,
): Promise<Values> {
  // An extension without settings costs no access to disk or keychain.
  if (settings.length === 0) return {};
  const ofUser = await getScopedEnvContents(folder, settings, { scope: 'user' });
  const ofWorkspace = await getScopedEnvContents(folder, settings, {
    scope: 'workspace',
    workspacePath,
  });
  // The later spread wins: `{A: '1', B: '2'}` of the user and `{A: '3'}` of the workspace give
  // `{A: '3', B: '2'}`.
  return { ...ofUser, ...ofWorkspace };
}

/**
 * The declared settings decide what comes out: a name that stands in the file but is not declared
 * is dropped. A setting without a value gets no key at all, while an empty text counts as a value.
 */
export async function getScopedEnvContents(
  folder: string,
  settings: readonly ExtensionSetting[],
  place: SettingPlace,
): Promise<Values> {
  const plain = parseEnvText((await readIfPresent(getEnvPath(folder, place))) ?? '');
  const hasSecrets = settings.some(({ sensitive }) => sensitive);
  // The keychain is asked only when at least one setting is sensitive.
  const secrets = hasSecrets ? await readSecrets(folder, place) : {};
  return Object.fromEntries(
    settings.flatMap(({ envVar, sensitive }) => {
      // Each setting is looked up in one place alone, so a plain value is not found any more once
      // its setting is declared sensitive.
      const value = (sensitive ? secrets : plain)[envVar];
      return value === undefined ? [] : [[envVar, value]];
    }),
  );
}

/**
 * Reads all values of the place, replaces one and writes them all back. Calls for the same place
 * must therefore follow one another, as `prepareInstall` does by awaiting each.
 */
export async function writeSetting(
  folder: string,
  { envVar, sensitive }: ExtensionSetting,
  value: string,
  place: SettingPlace = { scope: 'user' },
): Promise<void> {
  if (sensitive) {
    // All secrets of one place share a single keychain entry, so the others have to be written
    // again with the new one.
    const secrets = { ...(await readSecrets(folder, place)), [envVar]: value };
    // An existing selector is used again. After an update has copied it to the new folder, both
    // versions therefore name the same secrets. A new one is on disk before the secret is stored,
    // so no secret lies in the keychain without a file that names it.
    const key = (await readSettingsSelector(folder)) ?? (await createSelector(folder));
    rememberUsedKeys(value);
    return openStorage().setSecret(getSecretKey(key, place), JSON.stringify(secrets));
  }
  const path = getEnvPath(folder, place);
  const values = { ...parseEnvText((await readIfPresent(path)) ?? ''), [envVar]: value };
  const lines = Object.entries(values).map(([name, text]) => `${name}=${quote(text)}\n`);
  // These values are plain text, so only the owner may read the file.
  await atomicWriteFile(path, lines.join(''), { mode: 0o600, forceMode: !isWindows, flush: true });
}

/** Belongs to us and not to the package. An update takes these files over from the old version. */
export function isSettingsFile(name: string): boolean {
  // `.env` and `.env.0123456789abcdef` match, `.env.local` does not. The pattern has to fit the
  // names that `getEnvPath` makes.
  return name === SELECTOR_FILE || /^\.env(?:\.[0-9a-f]{16})?$/.test(name);
}

/** Settings without a value, and those that have become a secret or are none any more. */
export function getSettingsChanges(
  newSettings: readonly ExtensionSetting[],
  oldSettings: readonly ExtensionSetting[] = [],
): ExtensionSetting[] {
  // Both `envVar` and `sensitive` must agree with an old setting. A new description alone does not
  // make the user answer again, and without old settings all are returned.
  return newSettings.filter(
    setting =>
      !oldSettings.some(
        old => old.envVar === setting.envVar && old.sensitive === setting.sensitive,
      ),
  );
}

/** When the extension goes. */
export async function deleteSettingsSnapshot(key: string): Promise<void> {
  const storage = openStorage();
  // Takes the user's entry and those of all workspaces. The colon after the key keeps out a longer
  // key that merely begins alike.
  const keys = (await storage.listSecrets()).filter(
    it => it === key || it.startsWith(`${key}:override:`),
  );
  for (const each of keys) await storage.deleteSecret(each);
}

/** The name of the extension's secrets in the keychain. */
export async function readSettingsSelector(folder: string): Promise<string | undefined> {
  const text = await readIfPresent(join(folder, SELECTOR_FILE));
  if (text === undefined) return undefined;
  const key = readText(parseJson(text), 'bundleKey');
  if (key?.startsWith(BUNDLE_PREFIX)) return key;
  // A missing file means that there are no secrets yet, but a file without a proper key is an
  // error. Were it taken for missing, `writeSetting` would replace it, and nothing would name the
  // old secrets any more.
  throw new Error('Stored extension settings selector is invalid.');
}

async function createSelector(folder: string): Promise<string> {
  const storage = openStorage();
  const bundleKey = BUNDLE_PREFIX + randomUUID();
  // Of these members `readSettingsSelector` takes only `bundleKey`.
  const selector = { version: 1, backend: await storage.getStorageType(), bundleKey };
  await atomicWriteJSON(join(folder, SELECTOR_FILE), selector, { mode: 0o600, flush: true });
  return bundleKey;
}

async function readSecrets(folder: string, place: SettingPlace): Promise<Values> {
  const key = await readSettingsSelector(folder);
  // Without a selector there is no key, and the keychain is left alone.
  const text = key && (await openStorage().getSecret(getSecretKey(key, place)));
  const values = text ? parseJson(text) : undefined;
  if (!isRecord(values)) return {};
  // Members that are not text are dropped, since the result goes into an environment.
  const secrets = Object.entries(values).filter(([, value]) => typeof value === 'string');
  rememberUsedKeys(...secrets.map(([, value]) => String(value)));
  return Object.fromEntries(secrets.map(([name, value]) => [name, String(value)]));
}

function getSecretKey(key: string, place: SettingPlace): string {
  // With the key `extension-settings:u` the user's entry has just that name, and the one of a
  // workspace is `extension-settings:u:override:` and its hash. `deleteSettingsSnapshot` relies on
  // this form.
  return place.scope === 'user' ? key : `${key}:override:${hashFolder(place.workspacePath)}`;
}

function getEnvPath(folder: string, place: SettingPlace): string {
  const suffix = place.scope === 'user' ? '' : `.${hashFolder(place.workspacePath)}`;
  return join(folder, `.env${suffix}`);
}

function hashFolder(path: string): string {
  // The path is canonicalized first, so that spellings with the same canonical form share their
  // values. `isSettingsFile` expects exactly 16 digits: with another length an update would leave
  // these files behind.
  return hashText(canonicalizeWorkspacePath(path)).slice(0, 16);
}

function openStorage(): HybridTokenStorage {
  storage ??= new HybridTokenStorage('tarn-code-extension-settings', {
    path: join(Storage.getGlobalTarnDir(), 'extension-secrets.json'),
  });
  return storage;
}

/** One for the process: asking the keychain whether it works takes a moment. */
let storage: HybridTokenStorage | undefined;

/** So that `parseEnvText` gives the same back. */
function quote(text: string): string {
  // Takes the first quotation mark that the text does not contain: `it's` goes between backticks.
  // Only a text with both a single quote and a backtick needs double quotes, with its own double
  // quotes and line breaks escaped.
  if (!text.includes("'")) return `'${text}'`;
  if (!text.includes('`')) return `\`${text}\``;
  return `"${text.replaceAll('"', '\\"').replaceAll('\n', '\\n')}"`;
}

async function readIfPresent(path: string): Promise<string | undefined> {
  try {
    return await readFile(path, 'utf8');
  } catch (error) {
    // ENOTDIR means that a part of the path is no folder, so the file can't be there either. Other
    // errors must go on: `writeSetting` would otherwise take an unreadable file for an empty one
    // and overwrite its values.
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) return undefined;
    throw error;
  }
}

const SELECTOR_FILE = '.tarn-extension-settings.json';
const BUNDLE_PREFIX = 'extension-settings:';
const isWindows = process.platform === 'win32';
