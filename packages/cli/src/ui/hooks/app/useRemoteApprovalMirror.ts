/*
 * Feeds the session's tool calls to an approvals object that talks to another program, and routes
 * that program's answers back to it. Without an output nothing is set up.
 */
import type { ToolCallConfirmationDetails } from '@tarn-code/core/tools/base/toolTypes';
import { useEffect } from 'react';
import type { ToolCallStore } from '../../conversation/toolCallStore.ts';
import { type ApprovalInput, type ApprovalOutput, RemoteApprovals } from './remoteApprovals.ts';

interface RemoteApprovalMirrorOptions {
  tools: ToolCallStore;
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
    // Hands over the calls that exist already; the listener below brings the later changes. A
    // finished batch is passed on as an empty list.
    approvals.follow(tools.state.get().calls);
    const stopFollowing = tools.follow(event => {
      if (event.type === 'calls_changed') approvals.follow(event.calls);
      else if (event.type === 'calls_finished') approvals.follow([]);
    });
    // Without an input the calls are still followed, but no answer is received here.
    input?.setConfirmationHandler(approvals.answer);
    return () => {
      stopFollowing();
      // An empty handler takes the place of the old one, so that a late answer does not reach
      // approvals that no longer follow the calls.
      input?.setConfirmationHandler(() => {});
    };
  }, [tools, output, input, buildPermissionSuggestions]);
}
