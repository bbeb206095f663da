/*
 * Builds a workspace runtime and hands it out only if its trust still agrees with the policy as
 * read after the building. A runtime that no longer agrees is disposed of before the next try, and
 * the call fails after the third.
 */
import { evaluateDaemonWorkspaceTrust } from '../../config/trust/daemonTrust.ts';
import { readTrustPolicy } from '../../config/trust/readTrustPolicy.ts';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { buildRuntime } from '../workspaces/buildRuntime.ts';
import { disposeRuntime } from '../workspaces/disposeRuntime.ts';
import type { WorkspaceProvenance, WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';

export interface PublishedRuntime {
  runtime: WorkspaceRuntime;
  policyRevision: string;
}

/** Builds a runtime that has the user's present trust: the policy may change while one is being built. */
export async function createPublishedRuntime(
  daemon: ServeDaemon,
  workspace: { workspaceCwd: string; provenance: WorkspaceProvenance },
): Promise<PublishedRuntime> {
  let policy = await readTrustPolicy();
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    const runtime = buildRuntime(daemon, workspace, policy);
    // This reading checks the present runtime and also serves to build the next. If trust is
    // withdrawn during the first try, the second starts from the new policy.
    policy = await readTrustPolicy();
    const { targetTrusted } = evaluateDaemonWorkspaceTrust(policy, workspace.workspaceCwd);
    if (targetTrusted === runtime.trusted) return { runtime, policyRevision: policy.revision };
    await disposeRuntime(daemon, runtime, 'trust_reconfigured');
  }
  throw new Error('Workspace trust policy kept changing before runtime publication.');
}

const MAX_ATTEMPTS = 3;
