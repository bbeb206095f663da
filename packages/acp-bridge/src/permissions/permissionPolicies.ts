import { PermissionPolicyNotImplementedError } from '../errors/serveErrors.ts';

/** Whose answer to a question of the agent counts. Taking a question back is open to every client. */
export const PERMISSION_POLICIES = ['first-responder', 'designated', 'local-only'] as const;

export type PermissionPolicy = (typeof PERMISSION_POLICIES)[number];

export const DEFAULT_PERMISSION_POLICY: PermissionPolicy = 'first-responder';

/** Nothing for a word that is no policy. Fails for one that clients know and this daemon can't carry out. */
export function readPermissionPolicy(name: string): PermissionPolicy | undefined {
  if (name === 'consensus') throw new PermissionPolicyNotImplementedError(name);
  return PERMISSION_POLICIES.find(policy => policy === name);
}

export interface Voter {
  clientId?: string | undefined;
  fromLoopback: boolean;
}

export type ForbiddenReason = 'designated_mismatch' | 'remote_not_allowed';

/** Why the question was answered; nothing where any client may answer. */
export type DecisionReason =
  | { type: 'first-responder' }
  | { type: 'designated-originator'; originatorClientId: string }
  | { type: 'local-only-loopback'; resolverClientId: string | undefined };

export type VoteJudgement = { reason: DecisionReason } | { forbidden: ForbiddenReason };

type Judge = (originatorClientId: string | undefined, voter: Voter) => VoteJudgement;

const anyone: Judge = () => ({ reason: { type: 'first-responder' } });

/** A question that was raised outside of any prompt has nobody who was meant. */
const voteDesignated: Judge = (originatorClientId, voter) => {
  if (originatorClientId === undefined) return anyone(originatorClientId, voter);
  if (voter.clientId !== originatorClientId) return { forbidden: 'designated_mismatch' };
  return { reason: { type: 'designated-originator', originatorClientId } };
};

const voteLocalOnly: Judge = (_originatorClientId, { fromLoopback, clientId }) =>
  fromLoopback
    ? { reason: { type: 'local-only-loopback', resolverClientId: clientId } }
    : { forbidden: 'remote_not_allowed' };

export const JUDGES: Readonly<Record<PermissionPolicy, Judge>> = {
  'first-responder': anyone,
  designated: voteDesignated,
  'local-only': voteLocalOnly,
};

export const FORBIDDEN_DETAILS: Readonly<Record<ForbiddenReason, string>> = {
  designated_mismatch: 'designated_mismatch (voter is not the prompt originator)',
  remote_not_allowed: 'remote_not_allowed (local-only policy; vote not from loopback)',
};
