import type { GoalSnapshot } from './goalState.ts';
/** A goal is kept in the session's transcript. Without a recorder of its own there is nowhere for it. */
export class GoalPersistenceUnavailableError extends Error {
  override readonly name = 'GoalPersistenceUnavailableError';

  constructor(message = 'Goals cannot be saved in this session.', options?: ErrorOptions) {
    super(message, options);
  }
}

/** The goal is another one by now, or the user has changed it. */
export class GoalConflictError extends Error {
  override readonly name = 'GoalConflictError';
  readonly current: GoalSnapshot;

  constructor(message: string, current: GoalSnapshot) {
    super(message);
    this.current = current;
  }
}

export class GoalInvalidTransitionError extends Error {
  override readonly name = 'GoalInvalidTransitionError';
  readonly current: GoalSnapshot;

  constructor(message: string, current: GoalSnapshot) {
    super(message);
    this.current = current;
  }
}

export const STALE_GOAL_TURN_MESSAGE = 'This turn does not work for the Goal any more.';
