import { createHash, timingSafeEqual } from 'node:crypto';
import {
  matchControllerToken,
  type PeerController,
  type PeerControllerRegistry,
} from './controllerRegistry.ts';

/** Who sends, as its token says. */
export interface PeerOrigin {
  /** A process that this session has started. */
  selfSent: boolean;
  /** A program that the user has registered. */
  controller?: PeerController | undefined;
}

export interface AcceptedTokens {
  /** Of other sessions. */
  requiredToken: string;
  /** Of the processes that the session starts. */
  childToken: string;
  readControllers: () => PeerControllerRegistry;
}

export type AuthKind =
  { kind: 'peer' } | { kind: 'child' } | ({ kind: 'controller' } & PeerController);

/** Always compares with all of them, so that the time tells nothing. */
export function authKindOf(
  { requiredToken, childToken, readControllers }: AcceptedTokens,
  presented: string,
): AuthKind | undefined {
  const isPeer = isSame(presented, requiredToken);
  const isChild = isSame(presented, childToken);
  const controller = matchControllerToken(readControllers(), presented);
  if (isPeer) return { kind: 'peer' };
  if (isChild) return { kind: 'child' };
  return controller && { kind: 'controller', ...controller };
}

export function toOrigin(kind: AuthKind): PeerOrigin {
  if (kind.kind !== 'controller') return { selfSent: kind.kind === 'child' };
  return { selfSent: false, controller: { id: kind.id, label: kind.label } };
}

function isSame(a: string, b: string): boolean {
  const [first, second] = [a, b].map(text => createHash('sha256').update(text).digest());
  return first !== undefined && second !== undefined && timingSafeEqual(first, second);
}
