import type { ToolCallConfirmationDetails } from '@tarn-code/core/tools/base/toolTypes';
import { useEffect } from 'react';
import type { ToolCallRunner } from '../turn/toolCallRunner.ts';
import { type ApprovalInput, type ApprovalOutput, RemoteApprovals } from './remoteApprovals.ts';

interface RemoteApprovalMirrorOptions {
  tools: ToolCallRunner;
  /** Both exist only while another program follows the session. */
  output: ApprovalOutput | undefined;
  input: ApprovalInput | undefined;
  /** The same function at each drawing. */
  buildPermissionSuggestions: (details: ToolCallConfirmationDetails) => unknown;
}

/** Lets another program answer what the approval box asks. */
export function useRemoteApprovalMirror({
  tools,
  output,
  input,
  buildPermissionSuggestions,
}: RemoteApprovalMirrorOptions): void {
  useEffect(() => {
    if (!output) return undefined;
    const approvals = new RemoteApprovals(output, buildPermissionSuggestions);
    const follow = () => approvals.follow(tools.state.get().calls);
    follow();
    const stopFollowing = tools.state.subscribe(follow);
    input?.setConfirmationHandler(approvals.answer);
    return () => {
      stopFollowing();
      input?.setConfirmationHandler(() => {});
    };
  }, [tools, output, input, buildPermissionSuggestions]);
}
