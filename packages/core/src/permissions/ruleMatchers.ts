import { createDebugLogger } from '../log/debugLogger.ts';
import {
  forbidsMcpTool,
  getServerPart,
  normalizeMcpToolName,
  replaceUnsafe,
} from '../mcp/tools/mcpToolNames.ts';
import { ToolNames } from '../tools/base/toolNames.ts';
import { isThisMachine, parseMappedIpv4, toPlainHost } from '../utils/network/addressRanges.ts';
import { matchesCommandPattern } from './commandPatterns.ts';
import type { PlaceOwner } from './openPlaces.ts';
import { matchesPathPattern, type PathMatchMode } from './pathPatterns.ts';
import {
  EDIT_TOOLS,
  getSpecifierKind,
  type ParamMatcher,
  type PermissionRule,
  READ_TOOLS,
} from './ruleParser.ts';

/** One tool call, as far as rules can speak of it. */
export interface PermissionCheckContext {
  toolName: string;
  /** Further names of the same tool. */
  toolAliases?: readonly string[];
  /** Where the call runs. */
  cwd?: string;
  /** The project of the session or subagent that calls, when it isn't the session's own. */
  projectRoot?: string;
  /** Whose workspace is open to the call, when it isn't the session's own. */
  owner?: PlaceOwner;
  command?: string;
  filePath?: string;
  domain?: string;
  /** What a call of any other tool is about, such as the name of a skill. */
  specifier?: string;
  toolParams?: Readonly<Record<string, unknown>>;
}

export interface PathContext {
  projectRoot: string;
  cwd: string;
}

/** Without a path context, paths are compared with patterns below the root. */
export function matchesRule(
  rule: PermissionRule,
  context: PermissionCheckContext,
  pathContext: PathContext = { projectRoot: '/', cwd: '/' },
  matchMode: PathMatchMode = 'lexical',
): boolean {
  if (!coversTool(rule, context)) return false;
  if (rule.paramMatchers) {
    return evaluateParamMatchers(rule.paramMatchers, context.toolParams, rule);
  }
  const { specifier } = rule;
  if (specifier === undefined) return true;
  const { command, filePath, domain } = context;
  switch (getSpecifierKind(rule.toolName)) {
    case 'command':
      return command !== undefined && matchesCommandPattern(specifier, command);
    case 'path': {
      const { projectRoot, cwd } = pathContext;
      return (
        filePath !== undefined &&
        matchesPathPattern(specifier, filePath, projectRoot, cwd, matchMode)
      );
    }
    case 'domain':
      return (
        domain !== undefined &&
        (matchesDomainPattern(specifier, domain) ||
          (rule.restricts === true && matchesParamValuePattern(specifier, domain)))
      );
    case 'literal':
      return (
        context.specifier !== undefined && matchesParamValuePattern(specifier, context.specifier)
      );
  }
}

/** Whether the rule speaks of the call's tool at all, whatever its specifier says. */
export function coversTool(rule: PermissionRule, context: PermissionCheckContext): boolean {
  if (rule.invalid) return false;
  return [context.toolName, ...(context.toolAliases ?? [])].some(
    name =>
      toolMatchesRuleToolName(rule.toolName, name) ||
      (rule.toolName.startsWith('mcp__') &&
        (matchesMcpPattern(rule.toolName, name) ||
          (rule.restricts === true && forbidsMcpTool(rule.toolName, name)))),
  );
}

/** `Read`, `Bash` and `Bash(*)`. */
export function coversEveryCall({ specifier, toolName }: PermissionRule): boolean {
  return specifier === undefined || (specifier === '*' && getSpecifierKind(toolName) === 'command');
}

/** A rule for reading covers all tools that read, and so on; a rule for one of those only itself. */
export function toolMatchesRuleToolName(ruleToolName: string, contextToolName: string): boolean {
  if (ruleToolName === contextToolName) return true;
  if (ruleToolName === ToolNames.READ_FILE) return READ_TOOLS.has(contextToolName);
  if (ruleToolName === ToolNames.EDIT) return EDIT_TOOLS.has(contextToolName);
  return ruleToolName === ToolNames.SHELL && contextToolName === ToolNames.MONITOR;
}

/** A host with all its subdomains. */
export function matchesDomainPattern(specifier: string, domain: string): boolean {
  const pattern = normaliseHost(specifier.trim().replace(/^domain:/i, ''));
  const host = normaliseHost(domain);
  if (pattern === '' || host === '') return false;
  // `localhost`, `127.0.0.1` and `0` are one host.
  if (isThisMachine(pattern)) return isThisMachine(host);
  return host === pattern || host.endsWith(`.${pattern}`);
}

/** An address may be written with brackets, or as one of the other kind. */
function normaliseHost(host: string): string {
  const plain = toPlainHost(host.trim());
  return parseMappedIpv4(plain) ?? plain;
}

/** `mcp__files` names a server with all its tools, `mcp__files__read` one of them. */
export function matchesMcpPattern(pattern: string, toolName: string): boolean {
  if (pattern === toolName) return true;
  const [, server = '', tool] = /^mcp__(.+?)(?:__(.*))?$/s.exec(pattern) ?? [];
  if (tool === undefined) {
    // Whatever a server's name has lost stands at its end, so a beginning is written as it is.
    return server.endsWith('*')
      ? toolName.startsWith(`mcp__${replaceUnsafe(server.slice(0, -1))}`)
      : toolName.startsWith(`mcp__${getServerPart(server)}__`);
  }
  return tool.endsWith('*')
    ? toolName.startsWith(`mcp__${getServerPart(server)}__${replaceUnsafe(tool.slice(0, -1))}`)
    : toolName === normalizeMcpToolName(pattern);
}

/** Ignores case; `*` stands for any text. */
export function matchesParamValuePattern(pattern: string, value: string): boolean {
  const text = value.toLowerCase();
  const [start = '', ...rest] = pattern.toLowerCase().split('*');
  const end = rest.pop();
  if (end === undefined) return text === start;
  if (!text.startsWith(start)) return false;
  let position = start.length;
  for (const piece of rest) {
    const found = text.indexOf(piece, position);
    if (found < 0) return false;
    position = found + piece.length;
  }
  return text.length - end.length >= position && text.endsWith(end);
}

export function evaluateParamMatchers(
  matchers: readonly ParamMatcher[],
  toolParams: Readonly<Record<string, unknown>> | undefined,
  { raw, restricts = false }: Pick<PermissionRule, 'raw' | 'restricts'>,
): boolean {
  return matchers.every(({ key, valuePattern }) => {
    const value = toolParams && Object.hasOwn(toolParams, key) ? toolParams[key] : undefined;
    const isText = typeof value === 'string' || typeof value === 'number';
    if (isText && matchesParamValuePattern(valuePattern, String(value))) return true;
    // What is forbidden for one recipient is so for a list that names him.
    if (restricts && listTexts(value).some(it => matchesParamValuePattern(valuePattern, it))) {
      return true;
    }
    const found = isText || value === undefined || value === null ? String(value) : typeof value;
    log.debug(`Rule ${raw}: "${key}" should be "${valuePattern}", found ${found}.`);
    return false;
  });
}

function listTexts(value: unknown): string[] {
  if (value === undefined || value === null) return [];
  return typeof value === 'object'
    ? Object.values(value).flatMap(listTexts)
    : [String(value).trim()];
}

const log = createDebugLogger('PERMISSIONS');
