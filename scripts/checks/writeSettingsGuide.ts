// Writes the list of settings into the guide for users, from the table that the program itself uses.
//   node scripts/runTs.mjs scripts/checks/writeSettingsGuide.ts
import { readFileSync } from 'node:fs';
import type {
  SettingDefinition,
  SettingsTable,
} from '@tarn-code/cli/config/settingsSchema/settingDefinition';
import { getSettingsSchema } from '@tarn-code/cli/config/settingsSchema/settingsSchema';
import { themeManager } from '@tarn-code/cli/ui/themes/themeManager';
import { BUILT_IN_OUTPUT_STYLES } from '@tarn-code/core/engine/outputStyles/builtInStyles';
import { EDITOR_TYPES } from '@tarn-code/core/ide/externalEditors';
import { replaceFile } from '../build/freshness.mjs';

const GUIDE = 'docs/users/configuration/settings.md';
const MARK = '<!-- `npm run check` writes everything below this line. -->';

/** For settings that take a name of a list elsewhere. */
const KNOWN_NAMES: Readonly<Record<string, readonly string[]>> = {
  'general.preferredEditor': EDITOR_TYPES,
  'ui.theme': ['auto', ...themeManager.availableThemes.map(({ name }) => name)],
  'general.outputStyle': BUILT_IN_OUTPUT_STYLES.map(({ name }) => name),
};

const guide = readFileSync(GUIDE, 'utf8');
const [introduction, list] = guide.split(MARK);
if (!introduction || list === undefined) throw new Error(`${GUIDE} has lost the line "${MARK}".`);
const written = `${introduction}${MARK}\n\n${writeSections(getSettingsSchema())}`;
if (written !== guide) replaceFile(GUIDE, written);

function writeSections(schema: SettingsTable): string {
  const documented = Object.entries(schema).filter(([, { undocumented }]) => !undocumented);
  const sections = documented.flatMap(([key, definition]) =>
    definition.properties
      ? [writeSection(`${key}: ${definition.description}`, writeRows(definition, key, false))]
      : [],
  );
  const others = documented.filter(([, { properties }]) => !properties);
  const rows = others.flatMap(([key, definition]) => writeRows(definition, key, false));
  return [...sections, writeSection('Outside of these sections', rows)].join('\n');
}

function writeSection(title: string, rows: readonly string[]): string {
  const head = ['| setting | what it does | default |', '|---|---|---|'];
  return [`## ${title.replace(/\.$/, '')}`, '', ...head, ...rows, ''].join('\n');
}

/** A mark on a section counts for all below it. */
function writeRows(definition: SettingDefinition, key: string, isRestricted: boolean): string[] {
  if (definition.undocumented) return [];
  const isOwn = isRestricted || definition.workspaceRestricted === true;
  if (definition.properties) {
    return Object.entries(definition.properties).flatMap(([name, inner]) =>
      writeRows(inner, `${key}.${name}`, isOwn),
    );
  }
  const { type, description, options, strictness, requiresRestart } = definition;
  const value = definition.default ?? (type === 'boolean' ? false : undefined);
  const names = KNOWN_NAMES[key] ?? options?.map(option => option.value) ?? [];
  const remarks = [
    description,
    names.length > 0 && `Names: ${names.map(name => `\`${name}\``).join(', ')}.`,
    isOwn && 'Never from a project.',
    strictness && `A project can only ${describeStricter(type, strictness)}.`,
    requiresRestart && 'Counts from the next start on.',
  ];
  const shown = value === undefined ? '' : `\`${JSON.stringify(value)}\``;
  return [`| \`${key}\` | ${remarks.filter(Boolean).join(' ')} | ${shown} |`];
}

function describeStricter(
  type: SettingDefinition['type'],
  rank: (value: unknown) => number,
): string {
  if (type === 'number') return 'lower it';
  if (type !== 'boolean') return 'make it stricter';
  return rank(true) > rank(false) ? 'switch it on' : 'switch it off';
}
