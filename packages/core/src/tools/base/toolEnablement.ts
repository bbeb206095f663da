import {
  ToolDisplayNames,
  ToolDisplayNamesMigration,
  type ToolKey,
  ToolNames,
  ToolNamesMigration,
} from './toolNames.ts';

/** For each canonical tool name the normalised identifiers that name it. */
export const TOOL_ALIAS_MAP: ReadonlyMap<string, ReadonlySet<string>> = buildAliasMap();

/**
 * `coreTools` is a whitelist of what is registered, not an approval list.
 * Only exact entries of `excludeTools` disable a tool: `Bash(rm *)` there does not remove the shell.
 */
export function isToolEnabled(
  name: string,
  coreTools: readonly string[] = [],
  excludeTools: readonly string[] = [],
): boolean {
  const { normalised } = getToolAliases(name);
  const excluded = excludeTools.some(entry => matches(normalised, normaliseToolName(entry)));
  if (excluded) return false;
  const usable = coreTools.filter(entry => entry.trim() !== '');
  if (usable.length === 0) return true;
  return usable.some(
    entry =>
      matches(normalised, normaliseToolName(entry)) ||
      matches(normalised, normaliseToolName(entry.split('(', 1)[0] ?? '')),
  );
}

/** A name outside the table, such as a tool of an MCP server, has itself as its only alias. */
export function getToolAliases(name: string): {
  normalised: ReadonlySet<string>;
  readable: readonly string[];
} {
  return {
    normalised: TOOL_ALIAS_MAP.get(name) ?? new Set([normaliseToolName(name)]),
    readable: READABLE_ALIASES.get(name) ?? [],
  };
}

export function normaliseToolName(identifier: string): string {
  return identifier
    .trim()
    .toLowerCase()
    .replace(/[_\-\s]/g, '');
}

const READABLE_ALIASES: ReadonlyMap<string, readonly string[]> = new Map(
  toolKeys().map(key => [ToolNames[key], readableAliases(key)]),
);

function buildAliasMap(): Map<string, ReadonlySet<string>> {
  return new Map(
    toolKeys().map(key => {
      const identifiers = [ToolNames[key], ...readableAliases(key)].map(normaliseToolName);
      return [ToolNames[key], new Set(identifiers.filter(Boolean))];
    }),
  );
}

function readableAliases(key: ToolKey): string[] {
  const display = ToolDisplayNames[key];
  const former = [
    ...namesOf(ToolNamesMigration, ToolNames[key]),
    ...namesOf(ToolDisplayNamesMigration, display),
  ];
  return [display, `${display}Tool`, ...former];
}

function namesOf(migration: Readonly<Record<string, string>>, target: string): string[] {
  return Object.keys(migration).filter(former => migration[former] === target);
}

function toolKeys(): ToolKey[] {
  return Object.keys(ToolNames) as ToolKey[];
}

function matches(aliases: ReadonlySet<string>, identifier: string): boolean {
  return identifier !== '' && aliases.has(identifier);
}
