/*
 * Tells which files the permission rules keep from being read without a question. The check of a
 * single file asks the rules directly, while the check of a list keeps its verdicts per permission
 * manager and reuses them. Without a rule that denies or asks for reading, the list is empty at
 * once and no file is checked.
 */
import type { Config } from '../../config/config.ts';
import { findReadDenial, isReadAsked } from '../../permissions/deniedReads.ts';
import type { PermissionManager } from '../../permissions/permissionManager.ts';
import { createPauses } from '../../utils/async/pauses.ts';
import { ToolNames } from '../base/toolNames.ts';

/** Whether a rule keeps the agent from reading a file without a question. */
export function isClosed(config: Config, filePath: string): boolean {
  return findReadDenial(config, filePath) !== undefined || isReadAsked(config, filePath);
}

export function hasClosingRule(config: Config): boolean {
  return listClosingRules(config).length > 0;
}

/** A large project takes seconds at first, so verdicts are kept for as long as the rules stay the same. */
export async function listClosedFiles(config: Config, files: readonly string[]): Promise<string[]> {
  const manager = config.getPermissionManager();
  const rules = listClosingRules(config);
  if (!manager || rules.length === 0) return [];
  // Approval mode, target directory and rules all belong to the key. When one of them changes, the
  // verdicts start from an empty map.
  const key = [config.getApprovalMode(), config.getTargetDir(), ...rules].join('\n');
  const known = verdictsOf.get(manager);
  const verdicts = known?.key === key ? known.verdicts : new Map<string, boolean>();
  // Stored before the loop, so a second call that starts during a pause shares the verdicts found
  // so far.
  verdictsOf.set(manager, { key, verdicts });
  const breathe = createPauses();
  for (const file of files) {
    if (verdicts.has(file)) continue;
    verdicts.set(file, isClosed(config, file));
    await breathe();
  }
  return files.filter(file => verdicts.get(file));
}

/**
 * Held weakly, so the verdicts go away together with their manager.
 */
const verdictsOf = new WeakMap<
  PermissionManager,
  { key: string; verdicts: Map<string, boolean> }
>();

function listClosingRules(config: Config): string[] {
  const rules = config.getPermissionManager()?.listRules() ?? [];
  return rules
    .filter(({ type, rule }) => type !== 'allow' && rule.toolName === ToolNames.READ_FILE)
    .map(({ type, rule }) => `${type} ${rule.raw}`);
}
