// Writes the lists of settings, commands and options into the guide for users, from the tables that the
// program itself uses.
//   node scripts/runTs.mjs scripts/checks/writeSettingsGuide.ts
import { readFileSync } from 'node:fs';
import { TOP_LEVEL_HELP_OPTIONS } from '@tarn-code/cli/config/options/topLevelOptions';
import type {
  SettingDefinition,
  SettingsTable,
} from '@tarn-code/cli/config/settingsSchema/settingDefinition';
import { getSettingsSchema } from '@tarn-code/cli/config/settingsSchema/settingsSchema';
import { BUILTIN_COMMANDS } from '@tarn-code/cli/slashCommands/registry/builtinCommands';
import { themeManager } from '@tarn-code/cli/ui/themes/themeManager';
import { BUILT_IN_OUTPUT_STYLES } from '@tarn-code/core/engine/outputStyles/builtInStyles';
import { EDITOR_TYPES } from '@tarn-code/core/ide/externalEditors';
import { replaceFile } from '../build/freshness.mjs';

/**
 * Both pages must contain exactly this text, so a change here has to be made in them as well.
 */
const MARK = '<!-- `npm run check` writes everything below this line. -->';

/** For settings that take a name of a list elsewhere. */
const KNOWN_NAMES: Readonly<Record<string, readonly string[]>> = {
  'general.preferredEditor': EDITOR_TYPES,
  'ui.theme': ['auto', ...themeManager.availableThemes.map(({ name }) => name)],
  'general.outputStyle': BUILT_IN_OUTPUT_STYLES.map(({ name }) => name),
};

// These calls run while the module loads, so the constants they read must stand above them; the
// functions below are hoisted. The paths are relative, which requires the project's folder as the
// working directory.
writeBelowMark('docs/users/configuration/settings.md', writeSections(getSettingsSchema()));
writeBelowMark('docs/users/reference/commands.md', [writeCommands(), writeOptions()].join('\n'));

function writeBelowMark(page: string, list: string): void {
  const before = readFileSync(page, 'utf8');
  // A mark at the very end of a page is fine: `known` is then an empty string, and only a missing
  // mark leaves it undefined. The old list itself is not used again.
  const [introduction, known] = before.split(MARK);
  if (!introduction || known === undefined) throw new Error(`${page} has lost the line "${MARK}".`);
  const written = `${introduction}${MARK}\n\n${list}`;
  // A page that already has this content is not written again.
  if (written !== before) replaceFile(page, written);
}

function writeCommands(): string {
  const rows = BUILTIN_COMMANDS.filter(({ hidden }) => !hidden).map(
    ({ name, argumentHint, description, subCommands = [] }) => {
      const others = subCommands.filter(({ hidden }) => !hidden).map(it => `\`${it.name}\``);
      // The hint brings its own space, as the parts are joined without one: `diff` with the hint
      // `[file]` gives `/diff [file]`.
      const call = ['/', name, argumentHint && ` ${argumentHint}`].filter(Boolean).join('');
      return `| \`${escapeCell(call)}\` | ${escapeCell(description)} | ${others.join(', ')} |`;
    },
  );
  // The empty string at the end closes the last row with a line break; the join with the options
  // then makes the blank line before their heading.
  return ['## In a session', '', '| command | does | with |', '|---|---|---|', ...rows, ''].join(
    '\n',
  );
}

function writeOptions(): string {
  const rows = TOP_LEVEL_HELP_OPTIONS.filter(([, { hidden }]) => !hidden).map(
    ([name, { alias, description }]) =>
      `| \`--${name}\`${alias ? `, \`-${alias}\`` : ''} | ${escapeCell(description)} |`,
  );
  return ['## At the start', '', '| option | does |', '|---|---|', ...rows, ''].join('\n');
}

function escapeCell(text: string): string {
  // In a Markdown table a bare `|` ends the cell even between backticks, so calls need this as
  // much as descriptions do.
  return text.replaceAll('|', '\\|');
}

function writeSections(schema: SettingsTable): string {
  const documented = Object.entries(schema).filter(([, { undocumented }]) => !undocumented);
  // Each top-level group becomes one section, and groups nested in it are flattened into rows with
  // dotted keys.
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
  // The title may end in a description, whose full stop doesn't belong in a heading.
  return [`## ${title.replace(/\.$/, '')}`, '', ...head, ...rows, ''].join('\n');
}

/** A mark on a section counts for all below it. */
function writeRows(definition: SettingDefinition, key: string, isRestricted: boolean): string[] {
  if (definition.undocumented) return [];
  // Once true, this holds for the whole subtree; an inner `false` can't lift it.
  const isOwn = isRestricted || definition.workspaceRestricted === true;
  if (definition.properties) {
    return Object.entries(definition.properties).flatMap(([name, inner]) =>
      writeRows(inner, `${key}.${name}`, isOwn),
    );
  }
  const { type, description, options, strictness, requiresRestart } = definition;
  // A boolean without a default is shown as `false`. Other types stay undefined and get an empty
  // cell.
  const value = definition.default ?? (type === 'boolean' ? false : undefined);
  // The lookup takes the full dotted key, such as `ui.theme`, so a renamed setting has to be
  // renamed in KNOWN_NAMES too. A list there wins over the setting's own options.
  const names = KNOWN_NAMES[key] ?? options?.map(option => option.value) ?? [];
  // Remarks that don't apply are false, undefined or empty here, and the filter below drops them
  // before joining.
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
  // The higher rank is the stricter value: with 1 for true and 0 for false, a project can only
  // switch the setting on.
  return rank(true) > rank(false) ? 'switch it on' : 'switch it off';
}
