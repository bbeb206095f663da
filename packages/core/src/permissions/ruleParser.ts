/** The text form of permission rules, such as `Bash(git *)`, and which tools they are about. */
import type { PermissionRuleType } from '../config/valueTypes.ts';
import { normaliseToolName, TOOL_ALIAS_MAP } from '../tools/base/toolEnablement.ts';
import { ToolNames } from '../tools/base/toolNames.ts';

export const PERMISSION_RULE_TYPES = [
  'allow',
  'ask',
  'deny',
] as const satisfies readonly PermissionRuleType[];

/** `default` means that no rule has an opinion. */
export type PermissionDecision = PermissionRuleType | 'default';

export const DECISION_PRIORITY: Readonly<Record<PermissionDecision, number>> = {
  default: 0,
  allow: 1,
  ask: 2,
  deny: 3,
};

export interface PermissionRule {
  /** As written. Two rules with the same text are the same rule. */
  raw: string;
  toolName: string;
  specifier?: string;
  paramMatchers?: readonly ParamMatcher[];
  /** The parentheses don't balance: the rule never matches. */
  invalid?: boolean;
  /** It forbids or asks. */
  restricts?: boolean;
  /** Of the commands that the specifier covers, only those of everyday use are meant, see `usualCalls.ts`. */
  isUsualOnly?: boolean;
  /** A skill has granted it, and the user may never have seen it. */
  fromSkill?: boolean;
}

export interface ParamMatcher {
  key: string;
  valuePattern: string;
}

export const READ_TOOLS: ReadonlySet<string> = new Set([
  ToolNames.READ_FILE,
  ToolNames.LIST_DIRECTORY,
  ToolNames.GLOB,
  ToolNames.GREP_SEARCH,
  ToolNames.DISPLAY_IMAGE,
]);
export const EDIT_TOOLS: ReadonlySet<string> = new Set([
  ToolNames.EDIT,
  ToolNames.WRITE_FILE,
  ToolNames.NOTEBOOK_EDIT,
]);
export const WEBFETCH_TOOLS: ReadonlySet<string> = new Set([ToolNames.WEB_FETCH]);
/** Everything that runs a command line. */
export const SHELL_LIKE_TOOLS: ReadonlySet<string> = new Set([ToolNames.SHELL, ToolNames.MONITOR]);

export type SpecifierKind = 'command' | 'path' | 'domain' | 'literal';

export function getSpecifierKind(toolName: string): SpecifierKind {
  if (SHELL_LIKE_TOOLS.has(toolName)) return 'command';
  if (READ_TOOLS.has(toolName) || EDIT_TOOLS.has(toolName)) return 'path';
  return WEBFETCH_TOOLS.has(toolName) ? 'domain' : 'literal';
}

/** How rules spell the tools that the system itself proposes rules for. */
export const CANONICAL_TO_RULE_DISPLAY: Readonly<Record<string, string>> = {
  [ToolNames.SHELL]: 'Bash',
  [ToolNames.READ_FILE]: 'Read',
  [ToolNames.EDIT]: 'Edit',
  [ToolNames.WEB_FETCH]: 'WebFetch',
  [ToolNames.WEB_SEARCH]: 'WebSearch',
};

/** At the end of a rule, as in `Bash(pytest …)`: the program as it is used every day. */
export const USUAL_MARK = '…';

export function parseRule(text: string): PermissionRule {
  const raw = text;
  const rule = text.trim();
  const open = rule.indexOf('(');
  if (open < 0) {
    const toolName = resolveRuleToolName(rule);
    return rule.includes(')') ? { raw, toolName, invalid: true } : { raw, toolName };
  }
  const toolName = resolveRuleToolName(rule.slice(0, open));
  if (!isClosedAtEnd(rule.slice(open))) return { raw, toolName, invalid: true };
  const specifier = rule.slice(open + 1, -1);
  if (SHELL_LIKE_TOOLS.has(toolName) && specifier.endsWith(` ${USUAL_MARK}`)) {
    const commands = `${specifier.slice(0, -USUAL_MARK.length)}*`;
    return { raw, toolName, specifier: commands, isUsualOnly: true };
  }
  const paramMatchers =
    getSpecifierKind(toolName) === 'literal' ? parseParamMatchers(specifier) : undefined;
  return { raw, toolName, specifier, ...(paramMatchers && { paramMatchers }) };
}

/** The canonical name behind any spelling; other names, as those of servers' tools, stay. */
export function resolveRuleToolName(name: string): string {
  const trimmed = name.trim();
  return CANONICAL_NAMES.get(normaliseToolName(trimmed)) ?? trimmed;
}

/**
 * Where `git:*` is cut into program and arguments, or -1. A colon further on belongs to the command,
 * and so does the one of a drive letter.
 */
export function matcherColonIndex(specifier: string): number {
  const [firstWord = ''] = specifier.split(/\s/, 1);
  if (/^[A-Za-z]:[\\/]/.test(firstWord)) return -1;
  return firstWord.indexOf(':');
}

/** The parenthesis that opens the text must be the one that its last character closes. */
function isClosedAtEnd(text: string): boolean {
  let depth = 0;
  for (let index = 0; index < text.length; index++) {
    if (text[index] === '(') depth++;
    if (text[index] === ')') depth--;
    if (depth === 0) return index === text.length - 1;
  }
  return false;
}

/** `table=users,limit=5`; nothing when any part is no such pair. */
function parseParamMatchers(specifier: string): ParamMatcher[] | undefined {
  const pairs = specifier.split(',').map(part => /^\s*([\w-]+)\s*=\s*(.*?)\s*$/s.exec(part));
  const matchers = pairs.flatMap(pair =>
    pair ? [{ key: pair[1] ?? '', valuePattern: pair[2] ?? '' }] : [],
  );
  return matchers.length === pairs.length ? matchers : undefined;
}

const CANONICAL_NAMES: ReadonlyMap<string, string> = new Map(
  [...TOOL_ALIAS_MAP].flatMap(([name, aliases]) =>
    [...aliases].map(alias => [alias, name] as const),
  ),
);
