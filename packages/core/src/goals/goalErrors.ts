/** A goal is kept in the session's transcript. Without a recorder of its own there is nowhere for it. */
export class GoalPersistenceUnavailableError extends Error {
  override readonly name = 'GoalPersistenceUnavailableError';

  constructor(message = 'Goals cannot be saved in this session.', options?: ErrorOptions) {
    super(message, options);
  }
}
