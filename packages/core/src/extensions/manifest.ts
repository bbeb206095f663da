/*
 * Turns the text of a manifest into a checked object and fills references into its strings. The
 * name is checked first, then each known member by its entry in a table, and the states of skills
 * are brought into one form. The filling is separate from the reading: a manifest comes back with
 * its references intact, and the caller decides which values may go into which part.
 */
import { join } from 'node:path';
import { validateMcpServerConfig } from '../mcp/mcpServerConfig.ts';
import { readRegularText } from '../utils/files/regularFile.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import { isNestedTooDeeply } from '../utils/json/nesting.ts';
import { assertSafePathSegment } from '../utils/paths/safeSegment.ts';
import type { ExtensionConfig, LocalizableText } from './extensionRecord.ts';

export const MANIFEST_FILE = 'tarn-extension.json';
export const INSTALL_METADATA_FILE = '.tarn-extension-install.json';

/** The manifest as it is written: some texts may have several languages. */
export interface RawManifest
  extends Omit<ExtensionConfig, 'description' | 'displayName' | 'settings'> {
  description?: LocalizableText;
  displayName?: LocalizableText;
  settings?: ReadonlyArray<{
    name: string;
    description?: LocalizableText;
    envVar: string;
    sensitive?: boolean;
  }>;
}

export function readManifest(folder: string): RawManifest {
  // Throws when the text is no valid JSON as well as when the form is wrong, so callers that read
  // many folders have to catch.
  return parseManifest(JSON.parse(readRegularText(join(folder, MANIFEST_FILE))));
}

/** Fails with the first thing that is wrong. Members that nobody knows are ignored. */
export function parseManifest(value: unknown): RawManifest {
  if (!isRecord(value)) throw new Error('The manifest must be an object.');
  // This comes before all other checks because recursivelyHydrateStrings later goes down by
  // recursion with no limit of its own.
  if (isNestedTooDeeply(value)) throw new Error('The manifest is nested too deeply.');
  const { name } = value;
  if (typeof name !== 'string') throw new Error('The manifest has no "name".');
  // The name has to be checked before the table is gone through, as the messages there quote it.
  assertExtensionName(name);
  for (const [member, isValid] of Object.entries(MEMBERS)) {
    const given = value[member];
    if (given !== undefined && !isValid(given)) {
      throw new Error(`"${member}" has a wrong form in the manifest of "${name}".`);
    }
  }
  const skillStates = parseSkillStates(value['skillStates']);
  // The checked object is a shallow copy. Unknown members stay in it, and skillStates replaces the
  // raw form.
  return { ...value, name, ...(skillStates && { skillStates }) };
}

/** The name becomes a folder beside files of our own. */
export function assertExtensionName(name: string): void {
  assertSafePathSegment(name);
  // Letters and digits of every script are allowed, but the first character must be one of them.
  // "My tool 2" passes; "-x", ".x", "a/b", "a." and "a.json" do not. Names ending in ".json" are
  // refused because files such as the preferences lie in the same folder, and Windows drops a dot
  // or a space at the end.
  const isWord = /^[\p{L}\p{N}][\p{L}\p{N}\p{M} ._+-]*$/u.test(name);
  if (!isWord || name.length > 128 || /(?:\.json|[ .])$/i.test(name)) {
    throw new Error(`${JSON.stringify(name)} can not be the name of an extension.`);
  }
}

const isText = (value: unknown) => typeof value === 'string';
const isTextOrTexts = (value: unknown) =>
  isText(value) || (Array.isArray(value) && value.every(isText));
const isLocalizable = (value: unknown) =>
  isText(value) || (isRecord(value) && Object.values(value).every(isText));
const isTextOrObject = (value: unknown) => isText(value) || isRecord(value);

/**
 * A member that is absent from the manifest is not checked, and one that is absent from this table
 * is let through. The name and skillStates are missing here because parseManifest treats them
 * itself.
 */
const MEMBERS: Readonly<Record<string, (value: unknown) => boolean>> = {
  version: isText,
  description: isLocalizable,
  displayName: isLocalizable,
  mcpServers: validateMcpServerConfig,
  contextFileName: isTextOrTexts,
  commands: isTextOrTexts,
  hooks: isTextOrObject,
  lspServers: isTextOrObject,
  settings: value => Array.isArray(value) && value.every(isSetting),
};

/**
 * The envVar has to be a plain identifier, as it serves both as the name of an environment
 * variable and as the name inside "${...}".
 */
function isSetting(value: unknown): boolean {
  return (
    isRecord(value) &&
    isText(value['name']) &&
    typeof value['envVar'] === 'string' &&
    /^[A-Za-z_]\w*$/.test(value['envVar']) &&
    (value['description'] === undefined || isLocalizable(value['description'])) &&
    (value['sensitive'] === undefined || typeof value['sensitive'] === 'boolean')
  );
}

/** Which skills are on until somebody switches them. */
export function parseSkillStates(value: unknown): Record<string, boolean> | undefined {
  if (value === undefined) return undefined;
  if (!isRecord(value)) throw new Error(SKILL_STATES_FAULT);
  // Names are trimmed and put in lower case, so " Lint " and "lint" become one entry, and the
  // later one wins. Whoever looks a skill up has to do the same to its name.
  const entries = Object.entries(value).map(([name, isOn]) => {
    if (typeof isOn !== 'boolean') throw new Error(SKILL_STATES_FAULT);
    return [name.trim().toLowerCase(), isOn] as const;
  });
  return Object.fromEntries(entries);
}

const SKILL_STATES_FAULT = '"skillStates" must be an object of boolean values.';

/** Fills in `${name}` in every text of a value. A name without a value stays as it is written. */
export function recursivelyHydrateStrings<Value>(value: Value, values: Variables): Value;
/**
 * Builds new lists and objects and leaves the given value alone. Keys are not filled in, and
 * numbers, booleans and null pass through.
 */
export function recursivelyHydrateStrings(value: unknown, values: Variables): unknown {
  if (typeof value === 'string') return hydrateString(value, values);
  if (Array.isArray(value)) return value.map(item => recursivelyHydrateStrings(item, values));
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, item]) => [name, recursivelyHydrateStrings(item, values)]),
  );
}

export type Variables = Readonly<Record<string, string>>;

function hydrateString(text: string, values: Variables): string {
  // With a set to "x", "${a}/${b}" becomes "x/${b}". The text is gone through once, so a reference
  // inside a filled value is not followed in the same call. Since the replacement is a function,
  // "$&" in a value stays literal.
  return text.replace(/\$\{([^}]{1,1000})\}/g, (reference, name: string) =>
    Object.hasOwn(values, name) ? (values[name] ?? reference) : reference,
  );
}
