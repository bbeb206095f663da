import type { PersistPermissionRule } from '../config/valueTypes.ts';
import {
  type ToolCallConfirmationDetails,
  ToolConfirmationOutcome,
  type ToolConfirmationPayload,
} from '../tools/base/toolTypes.ts';
import type { PermissionManager } from './permissionManager.ts';

/** Keeps the rules of an answer that allows always, in the settings and for the running session. */
export async function persistPermissionOutcome(
  outcome: ToolConfirmationOutcome,
  details: ToolCallConfirmationDetails,
  persist: PersistPermissionRule | undefined,
  permissionManager: Pick<PermissionManager, 'addPersistentRule'> | undefined,
  payload?: ToolConfirmationPayload,
): Promise<void> {
  const scope = SCOPES[outcome];
  if (!scope) return;
  for (const rule of listRulesToKeep(outcome, details, payload)) {
    try {
      await persist?.(scope, 'allow', rule);
    } finally {
      // Where settings can't be written, the answer still holds for this session.
      permissionManager?.addPersistentRule(rule, 'allow');
    }
  }
}

/** None for an answer that holds only once, and for one that changes the mode. */
export function listRulesToKeep(
  outcome: ToolConfirmationOutcome,
  details: ToolCallConfirmationDetails,
  payload?: ToolConfirmationPayload,
): readonly string[] {
  const hasRules = details.type === 'exec' || details.type === 'mcp' || details.type === 'info';
  return hasRules && SCOPES[outcome]
    ? (payload?.permissionRules ?? details.permissionRules ?? [])
    : [];
}

const SCOPES: Partial<Record<ToolConfirmationOutcome, 'project' | 'user'>> = {
  [ToolConfirmationOutcome.ProceedAlways]: 'project',
  [ToolConfirmationOutcome.ProceedAlwaysProject]: 'project',
  [ToolConfirmationOutcome.ProceedAlwaysUser]: 'user',
};
