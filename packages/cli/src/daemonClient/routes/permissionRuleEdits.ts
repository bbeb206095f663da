import { readMember } from '@tarn-code/core/utils/json/members';
import type { CallOptions } from './route.ts';
import type { PermissionRulesSnapshot } from './workspaceConfigRoutes.ts';

interface RuleClient {
  workspacePermissions(options?: CallOptions): Promise<PermissionRulesSnapshot>;
  setWorkspacePermissionRules(
    scope: string,
    ruleType: string,
    rules: readonly string[],
    options?: CallOptions & { known?: readonly string[] },
  ): Promise<PermissionRulesSnapshot>;
}

export interface PermissionRuleEdit {
  scope: string;
  /** "allow", "ask" or "deny". */
  ruleType: string;
  rule: string;
}

/** The daemon gets the list as it was read, too, so that no edit takes back another one. */
export async function editPermissionRules(
  client: RuleClient,
  action: 'add' | 'remove',
  { scope, ruleType, rule: given }: PermissionRuleEdit,
  options?: CallOptions,
): Promise<PermissionRulesSnapshot> {
  const rule = normalizePermissionRuleInput(given);
  const snapshot = await client.workspacePermissions(options);
  const rules = readRules(snapshot, scope, ruleType);
  if (rules.includes(rule) === (action === 'add')) return snapshot;
  const changed = action === 'add' ? [...rules, rule] : rules.filter(each => each !== rule);
  return client.setWorkspacePermissionRules(scope, ruleType, changed, { ...options, known: rules });
}

function normalizePermissionRuleInput(rule: string): string {
  const text = rule.trim();
  if (text) return text;
  throw new TypeError('A permission rule must not be empty');
}

function readRules(snapshot: PermissionRulesSnapshot, scope: string, ruleType: string): string[] {
  const lists = readMember(readMember(snapshot, scope), 'rules');
  const rules = readMember(lists, ruleType);
  return Array.isArray(rules) ? rules.filter(rule => typeof rule === 'string') : [];
}
