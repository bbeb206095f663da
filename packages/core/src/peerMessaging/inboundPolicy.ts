/** Decides which messages reach the conversation without a look of the user. */
import { ApprovalMode } from '../config/approvalMode.ts';
import type { PeerOrigin } from './peerAuthentication.ts';
import type { PeerUserFrame } from './peerFrames.ts';

export type PolicyScope = 'system' | 'user' | 'workspace';

export interface InboundPolicy {
  /** Absent when the user has not chosen one. */
  value?: 'accept' | 'hold' | 'refuse' | undefined;
  scope?: PolicyScope | undefined;
}

export type HoldCause = 'hold-policy' | 'not-reviewed';

export type InboundDecision =
  | { action: 'deliver' }
  | { action: 'refuse' }
  | { action: 'hold'; cause: HoldCause; policyScope?: PolicyScope | undefined };

export function decideInbound(
  { fromMode }: Pick<PeerUserFrame, 'fromMode'>,
  { selfSent, controller }: PeerOrigin,
  { value, scope }: InboundPolicy,
): InboundDecision {
  if (selfSent) return { action: 'deliver' };
  if (value === 'refuse') return { action: 'refuse' };
  if (value === 'hold') return { action: 'hold', cause: 'hold-policy', policyScope: scope };
  if (value === 'accept' || controller || isReviewClass(fromMode)) return { action: 'deliver' };
  return { action: 'hold', cause: 'not-reviewed' };
}

/** Where somebody looks at what the agent does. The sender says so himself. */
export function isReviewClass(mode: string | undefined): boolean {
  return REVIEWED_MODES.some(each => each === mode);
}

const REVIEWED_MODES = Object.values(ApprovalMode).filter(mode => mode !== ApprovalMode.YOLO);
