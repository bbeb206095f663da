import { createDebugLogger } from '../log/debugLogger.ts';
import { isMcpToolName, simplifyMcpToolName } from '../mcp/tools/mcpToolNames.ts';
import { getToolMatcherTargets } from '../tools/base/toolBase.ts';
import { ToolNames } from '../tools/base/toolNames.ts';

/** `*`, a name, alternatives such as `Write|Edit`, or a regular expression for the whole text. */
export function matchesPattern(pattern: string, target: string, flags = ''): boolean {
  if (pattern === '*') return true;
  const alternatives = splitAlternatives(pattern);
  if (alternatives.length > 1) return alternatives.some(it => matchesPattern(it, target, flags));
  try {
    return new RegExp(`^${pattern}$`, flags).test(target);
  } catch {
    log.debug(`Invalid regex pattern "${pattern}", falling back to exact match`);
    return pattern === target;
  }
}

/** People know a tool by several names, and a guard must not miss it under any of them. */
export function matchesToolPattern(pattern: string, toolName: string): boolean {
  // The guard of `mcp__mail__send` also means a server that is called "Mail".
  const [names, flags] = isMcpToolName(toolName)
    ? [[toolName, simplifyMcpToolName(toolName)], 'i']
    : [getToolMatcherTargets(toolName), ''];
  return names.some(name => pattern === name || matchesPattern(pattern, name, flags));
}

/** What is wrong with a matcher that can never match what its author means, or nothing. */
export function findMatcherFault(pattern: string): string | undefined {
  // `Bash(git *)` is how rules are written.
  if (/^\w+\([^)]*[ :/][^)]*(?:\)|$)/.test(pattern)) {
    return 'a matcher names tools, and not what they are called with';
  }
  const alternatives = splitAlternatives(pattern);
  if (!alternatives.every(it => it === '*' || isRegExp(`^${it}$`))) {
    return 'it is no regular expression';
  }
  const meant = alternatives.flatMap(it => findOtherSpelling(it) ?? [])[0];
  return meant && `capital letters make a difference, and the tool is called "${meant}"`;
}

/** `Bash` for `bash`. */
function findOtherSpelling(word: string): string | undefined {
  const names = Object.values(ToolNames).flatMap(getToolMatcherTargets);
  if (names.includes(word)) return undefined;
  return names.find(name => name.toLowerCase() === word.toLowerCase());
}

function isRegExp(text: string): boolean {
  try {
    return Boolean(new RegExp(text));
  } catch {
    return false;
  }
}

/** Splits at the bars that stand outside of all brackets. */
function splitAlternatives(pattern: string): string[] {
  if (/^[\^(]/.test(pattern)) return [pattern];
  const alternatives = [''];
  let depth = 0;
  for (const [token] of pattern.matchAll(/\\?[\s\S]/g)) {
    if (OPENING.includes(token)) depth++;
    if (CLOSING.includes(token)) depth--;
    if (token === '|' && depth <= 0) alternatives.push('');
    else alternatives.push(alternatives.pop() + token);
  }
  // A bracket that is not closed is no bracket.
  const parts = depth > 0 ? pattern.split('|') : alternatives;
  return parts.map(each => each.trim());
}

const OPENING = ['(', '['];
const CLOSING = [')', ']'];
const log = createDebugLogger('HOOKS');
