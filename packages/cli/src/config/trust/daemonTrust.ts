/*
 * Turns a policy snapshot and a folder into one verdict that also names its source. The checks run
 * in a fixed order and the first that applies ends the matter, so a broken part of the policy
 * counts only where the answer depends on it. Each result is built by `decision`, which keeps
 * `state` and `targetTrusted` derived from the same value.
 */
import { mayRunProjectCode } from '@tarn-code/core/config/trustVerdict';
import { arePathsEquivalent } from './pathComparison.ts';
import type { PolicyError, TrustPolicySnapshot } from './trustPolicySnapshot.ts';
import { getExplicitTrustLevel, resolveTrustDecision, type TrustLevel } from './trustRules.ts';

export interface DaemonTrustDecision {
  state: 'trusted' | 'untrusted' | 'unknown';
  source: 'disabled' | 'ide' | 'file' | 'none';
  explicitTrustLevel: TrustLevel | null;
  /** Whether the workspace's own programs and settings may take part. */
  targetTrusted: boolean;
  /** The policy can't be read; then nothing is trusted. */
  error?: PolicyError;
}

/** Reads only the snapshot: what this process has cached may be older than the policy. */
export function evaluateDaemonWorkspaceTrust(
  snapshot: TrustPolicySnapshot,
  folder: string,
): DaemonTrustDecision {
  const { settingsError, trustedFoldersError } = snapshot;
  if (settingsError) return { ...decision('none', undefined), error: settingsError };
  if (!snapshot.folderTrustEnabled) return decision('disabled', true);
  // Compared with undefined, because false is a verdict too and must not fall through to the
  // rules.
  if (snapshot.ideTrust !== undefined && arePathsEquivalent(folder, process.cwd())) {
    return decision('ide', snapshot.ideTrust);
  }
  // Comes after the switch and the editor, since neither of them needs the rules.
  if (trustedFoldersError) {
    return { ...decision('none', undefined), error: trustedFoldersError };
  }

  const isTrusted = resolveTrustDecision(snapshot.trustedFolders, folder);
  return decision(
    isTrusted === undefined ? 'none' : 'file',
    isTrusted,
    getExplicitTrustLevel(snapshot.trustedFolders, folder),
  );
}

function decision(
  source: DaemonTrustDecision['source'],
  isTrusted: boolean | undefined,
  explicitTrustLevel: TrustLevel | null = null,
): DaemonTrustDecision {
  // Undefined stays apart from false: no rule is "unknown", a no is "untrusted".
  const state = isTrusted === undefined ? 'unknown' : isTrusted ? 'trusted' : 'untrusted';
  return { state, source, explicitTrustLevel, targetTrusted: mayRunProjectCode(isTrusted) };
}
