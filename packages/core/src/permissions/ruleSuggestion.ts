import { getToolDisplayName, ToolNames } from '../tools/base/toolNames.ts';
import { makeRelative } from '../utils/paths/paths.ts';
import { canonicalizePath } from './canonicalPaths.ts';
import { isOpenToAnyCode } from './dangerousRules.ts';
import type { PermissionCheckContext } from './ruleMatchers.ts';
import {
  CANONICAL_TO_RULE_DISPLAY,
  EDIT_TOOLS,
  getSpecifierKind,
  matcherColonIndex,
  parseRule,
  READ_TOOLS,
} from './ruleParser.ts';

/** The narrowest rule that would allow just this call; nothing when no rule can say it. */
export function suggestAllowRule(context: PermissionCheckContext): string | undefined {
  const { toolName } = context;
  const specifier = getSpecifier(context);
  if (specifier === undefined) return undefined;
  const name = CANONICAL_TO_RULE_DISPLAY[getFamily(toolName)] ?? getToolDisplayName(toolName);
  const rule = specifier === '' ? name : `${name}(${specifier})`;
  return parseRule(rule).invalid ? undefined : rule;
}

function getSpecifier(context: PermissionCheckContext): string | undefined {
  const { command, filePath, domain, projectRoot = '/' } = context;
  switch (getSpecifierKind(context.toolName)) {
    case 'command':
      if (!command || /[*\n]/.test(command) || isOpenToAnyCode(command)) return undefined;
      // `Bash(git:push)` would mean `git push`.
      if (matcherColonIndex(command.trim()) >= 0) return undefined;
      return command.trim();
    case 'path': {
      // A link may lead elsewhere tomorrow.
      const target = filePath && canonicalizePath(filePath);
      if (!target || /[*?[{\\]|[@!+]\(/.test(target)) return undefined;
      return `/${makeRelative(target, canonicalizePath(projectRoot) ?? projectRoot)}`;
    }
    case 'domain':
      return domain;
    case 'literal':
      return context.specifier?.includes('*') ? undefined : (context.specifier ?? '');
  }
}

function getFamily(toolName: string): string {
  if (READ_TOOLS.has(toolName)) return ToolNames.READ_FILE;
  if (EDIT_TOOLS.has(toolName)) return ToolNames.EDIT;
  return toolName === ToolNames.MONITOR ? ToolNames.SHELL : toolName;
}
