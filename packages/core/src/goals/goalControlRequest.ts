/*
 * Turns an untyped value from a client into a typed request, or into nothing when any field that
 * matters has the wrong form. Nothing is thrown, so the caller has to handle `undefined`.
 */
import { isRecord } from '../utils/json/isRecord.ts';
import type { GoalControlRequest } from './goalRuntimeTypes.ts';

/** What a client wants with the goal of a session. Nothing for all else. */
export function parseGoalControlRequest(value: unknown): GoalControlRequest | undefined {
  if (!isRecord(value)) return undefined;
  const { objective, expectedGoalId, expectedRevision, reason } = value;
  // Searching the list, instead of testing membership, gives the action its literal type, which
  // the switch below narrows.
  const action = GOAL_ACTIONS.find(each => each === value['action']);
  const isWhole =
    [expectedGoalId, reason].every(text => text === undefined || typeof text === 'string') &&
    (expectedRevision === undefined || Number.isSafeInteger(expectedRevision));
  if (!action || !isWhole) return undefined;
  const expected = {
    ...(typeof expectedGoalId === 'string' && { expectedGoalId }),
    ...(typeof expectedRevision === 'number' && { expectedRevision }),
  };
  switch (action) {
    case 'create':
    case 'replace':
    case 'edit':
      if (typeof objective !== 'string' || !objective.trim()) return undefined;
      // A create drops the expected id and revision, since there is no earlier goal for them to
      // name. The objective is passed on untrimmed.
      return action === 'create' ? { action, objective } : { action, objective, ...expected };
    case 'pause':
      return { action, ...expected, ...(typeof reason === 'string' && { reason }) };
    default:
      return { action, ...expected };
  }
}

const GOAL_ACTIONS = ['create', 'replace', 'edit', 'pause', 'resume', 'clear'] as const;
