import { matchesServerPattern } from '@tarn-code/core/mcp/mcpServerConfig';
import { ToolDisplayNames, type ToolKey, ToolNames } from '@tarn-code/core/tools/base/toolNames';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { MergeStrategy } from '../settingsSchema/settingDefinition.ts';
import type { SettingsRecord } from './nestedSettings.ts';

type ListJoin = (present: readonly unknown[], added: readonly unknown[]) => unknown[];

/** How two scopes' lists combine where the later one does not simply replace the earlier. */
export const LIST_JOINS: Readonly<Record<Exclude<MergeStrategy, 'models'>, ListJoin>> = {
  union: (present, added) => uniqueBy([...present, ...added], item => JSON.stringify(item)),
  commonNames: (present, added) => keepCommon(present, added, coversName),
  commonTools: keepCommonTools,
};

/** By provider; a model is the same when its id and its endpoint are. */
export function joinModelProviders(present: SettingsRecord, added: SettingsRecord): SettingsRecord {
  const joined = new Map(Object.entries(present));
  for (const [provider, models] of Object.entries(added)) {
    const known = joined.get(provider);
    if (Array.isArray(models) && Array.isArray(known)) {
      const all = [...known, ...models];
      joined.set(provider, [...new Map(all.map(model => [modelIdentity(model), model])).values()]);
    } else if (models !== undefined) {
      joined.set(provider, models);
    }
  }
  return Object.fromEntries(joined);
}

export function modelIdentity(model: unknown): string {
  return isRecord(model)
    ? JSON.stringify([model['id'], model['baseUrl'] || undefined])
    : JSON.stringify(model);
}

/** An entry stays when the other list allows all that it allows. */
function keepCommon(
  left: readonly unknown[],
  right: readonly unknown[],
  covers: (pattern: string, entry: string) => boolean,
): string[] {
  const isText = (entry: unknown) => typeof entry === 'string';
  const a = left.filter(isText);
  const b = right.filter(isText);
  return [
    ...new Set([
      ...a.filter(entry => b.some(pattern => covers(pattern, entry))),
      ...b.filter(entry => a.some(pattern => covers(pattern, entry))),
    ]),
  ];
}

/**
 * Whether a pattern matches every name that another pattern matches: it has to match the names
 * with nothing and with a long text in place of each star.
 */
function coversName(pattern: string, entry: string): boolean {
  const anyText = '\u0001'.repeat(pattern.length + 1);
  return ['', anyText].every(text =>
    matchesServerPattern(entry.replaceAll('?', '\u0001').replaceAll('*', text), pattern),
  );
}

function keepCommonTools(present: readonly unknown[], added: readonly unknown[]): unknown[] {
  if (present.length === 0 || added.length === 0) return [...present, ...added];
  const common = keepCommon(present, added, (a, b) => toolIdentity(a) === toolIdentity(b));
  // An empty list would allow every tool.
  return common.length > 0 ? uniqueBy(common, toolIdentity) : [NO_TOOL];
}
const NO_TOOL = 'no_tool_in_common';

/** The same for `run_shell_command`, `Bash` and `Bash(git *)`. */
function toolIdentity(entry: string): string {
  const name = normalizeToolName(entry.replace(/\(.*/s, ''));
  return (
    CANONICAL_TOOL_NAMES.get(name) ?? CANONICAL_TOOL_NAMES.get(name.replace(/tool$/, '')) ?? name
  );
}

function normalizeToolName(name: string): string {
  return name.toLowerCase().replace(/[\s_-]/g, '');
}

const CANONICAL_TOOL_NAMES: ReadonlyMap<string, string> = new Map(
  (Object.keys(ToolNames) as ToolKey[]).flatMap(key => [
    [normalizeToolName(ToolNames[key]), ToolNames[key]] as const,
    [normalizeToolName(ToolDisplayNames[key]), ToolNames[key]] as const,
  ]),
);

function uniqueBy<T>(items: readonly T[], identity: (item: T) => string): T[] {
  const seen = new Set<string>();
  return items.filter(item => {
    const key = identity(item);
    return !seen.has(key) && seen.add(key);
  });
}
