import {
  getSpecifierKind,
  PERMISSION_RULE_TYPES,
  parseRule,
} from '@tarn-code/core/permissions/ruleParser';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { resolveEnvVarsInObject, resolveEnvVarsInString } from './envReferences.ts';
import type { SettingsRecord } from './nestedSettings.ts';

/** Settings as they are read, with the values of the variables that they refer to. */
export function resolveSettings<Written extends SettingsRecord>(written: Written): Written {
  const resolved: SettingsRecord = resolveEnvVarsInObject(written);
  resolveRules(written, resolved, ['excludeTools']);
  if (isRecord(written['permissions']) && isRecord(resolved['permissions'])) {
    resolveRules(written['permissions'], resolved['permissions'], PERMISSION_RULE_TYPES);
  }
  return resolved as Written;
}

function resolveRules(
  written: SettingsRecord,
  resolved: SettingsRecord,
  lists: readonly string[],
): void {
  for (const list of lists) {
    const rules = written[list];
    if (!Array.isArray(rules)) continue;
    resolved[list] = rules.map(rule =>
      typeof rule === 'string' ? resolveRule(rule) : resolveEnvVarsInObject(rule),
    );
  }
}

function resolveRule(written: string): string {
  const { toolName, specifier = '' } = parseRule(written);
  const kind = getSpecifierKind(toolName);
  // Held against command lines in which the shell has not replaced anything yet.
  if (kind === 'command') return written;
  const resolved = resolveEnvVarsInString(written);
  // A variable names a place on the machine; with one slash it would be one in the project.
  const isPlace = kind === 'path' && specifier.startsWith('$');
  return isPlace ? resolved.replace(/\((?=\/[^/])/, '(/') : resolved;
}
