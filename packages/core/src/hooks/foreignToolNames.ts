import { CLAUDE_TOOL_NAMES } from '../extensions/convert/claudeToolNames.ts';
import { ToolNames } from '../tools/base/toolNames.ts';
import type { HookConfig, HookInput } from './hookTypes.ts';

/** The names of a tool that the author of the hook may have written; the usual one is the first. */
export function getForeignToolNames({ toolNames }: HookConfig, toolName: string): string[] {
  if (toolNames !== 'claude') return [];
  const meant = toolName === ToolNames.MONITOR ? ToolNames.SHELL : toolName;
  return Object.keys(CLAUDE_TOOL_NAMES).filter(name => CLAUDE_TOOL_NAMES[name] === meant);
}

/** The input as the hook expects it: a guard that looks for `Bash` must find it. */
export function nameToolsForHook(hook: HookConfig, input: HookInput): HookInput {
  const toolName = input['tool_name'];
  if (typeof toolName !== 'string') return input;
  const [foreignName] = getForeignToolNames(hook, toolName);
  return foreignName ? { ...input, tool_name: foreignName } : input;
}
