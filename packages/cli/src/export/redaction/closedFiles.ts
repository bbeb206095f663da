import type { Config } from '@tarn-code/core/config/config';
import { describeReadDenial, findReadDenial } from '@tarn-code/core/permissions/deniedReads';
import { buildPermissionCheckContext } from '@tarn-code/core/permissions/permissionFlow';
import { parseRule } from '@tarn-code/core/permissions/ruleParser';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { ExportToolCall } from '../exportContext.ts';

export type ClosingSession = Pick<Config, 'getPermissionManager' | 'getTargetDir'>;

/** The user may have closed a file only after the model had read it. Then the export doesn't show it either. */
export function leaveOutClosedFile(call: ExportToolCall, session: ClosingSession): void {
  const rule = findClosingRule(call, session);
  if (rule === undefined) return;
  delete call.diff;
  delete call.rawInput;
  call.content = [{ type: 'content', content: { type: 'text', text: describeReadDenial(rule) } }];
}

function findClosingRule(
  { toolName, rawInput }: ExportToolCall,
  session: ClosingSession,
): string | undefined {
  if (!isRecord(rawInput)) return undefined;
  const context = buildPermissionCheckContext(toolName, rawInput, session.getTargetDir());
  if (context.filePath !== undefined) return findReadDenial(session, context.filePath);
  if (context.command === undefined) return undefined;
  const rule = session.getPermissionManager()?.findMatchingDenyRule(context);
  // Whoever forbids `rm` has nothing against what it once said.
  return rule !== undefined && parseRule(rule).toolName === ToolNames.READ_FILE ? rule : undefined;
}
