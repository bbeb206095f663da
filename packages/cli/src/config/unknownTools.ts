import {
  PERMISSION_RULE_TYPES,
  parseRule,
  resolveRuleToolName,
} from '@tarn-code/core/permissions/ruleParser';
import { ToolDisplayNames, ToolNames } from '@tarn-code/core/tools/base/toolNames';
import type { PermissionRules } from './cliConfig.ts';
import { findClosestKey } from './settingsSchema/closestKey.ts';
import type { Settings } from './settingsSchema/settingsSchema.ts';

/** A user must not believe that something is forbidden when the program can't tell what is meant. */
export function describeFaultyRules(rules: PermissionRules): string[] {
  const texts = {
    allow: rules.permissionsAllow,
    ask: rules.permissionsAsk,
    deny: rules.permissionsDeny,
  };
  return PERMISSION_RULE_TYPES.flatMap(type =>
    describeFaultyTexts(texts[type], `permissions.${type}`),
  );
}

/** For rules that stand at one place, which the texts name. */
export function describeFaultyTexts(texts: readonly string[], place: string): string[] {
  return [...new Set(texts)].flatMap(text => {
    const rule = parseRule(text);
    const fault = rule.invalid ? 'its parentheses are wrong.' : describeUnknown(rule.toolName);
    return fault ? [`${place}: "${text}" does not count, ${fault}`] : [];
  });
}

/** The same for the lists that hold names alone. */
export function describeUnknownTools({ tools, coreTools }: Settings): string[] {
  const lists = { 'tools.disabled': tools?.disabled, 'tools.eager': tools?.eager, coreTools };
  return Object.entries(lists).flatMap(([key, names = []]) =>
    names.flatMap(text => {
      const [name = ''] = text.split('(', 1);
      const fault = name.trim() && describeUnknown(resolveRuleToolName(name));
      return fault ? [`${key}: "${text}" does not count, ${fault}`] : [];
    }),
  );
}

function describeUnknown(name: string): string | undefined {
  // Those of servers come later, and so do the system's own for the screen.
  if (OWN_NAMES.has(name) || /^(?:mcp|computer_use)__/.test(name)) return undefined;
  const closest = findClosestKey(name, [...Object.values(ToolDisplayNames), ...OWN_NAMES]);
  return `no tool is called ${name}.${closest ? ` Did you mean ${closest}?` : ''}`;
}

const OWN_NAMES: ReadonlySet<string> = new Set(Object.values(ToolNames));
