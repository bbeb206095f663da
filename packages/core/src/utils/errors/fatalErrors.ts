import { getErrorMessage } from './errors.ts';

/** Ends the program: the entry prints the message and exits with the code. */
export class FatalError extends Error {
  override name = 'FatalError';
  readonly exitCode: number;

  constructor(message: string, exitCode = 1, options?: ErrorOptions) {
    super(message, options);
    this.exitCode = exitCode;
  }
}

/** A setting or a folder makes it impossible to go on. */
export class FatalConfigError extends FatalError {
  override name = 'FatalConfigError';

  constructor(message: string, options?: ErrorOptions) {
    super(message, 78, options);
  }
}

export class FatalTurnLimitedError extends FatalError {
  override name = 'FatalTurnLimitedError';

  constructor(message: string, options?: ErrorOptions) {
    super(message, 80, options);
  }
}

export class FatalBudgetExceededError extends FatalError {
  override name = 'FatalBudgetExceededError';

  constructor(message: string, options?: ErrorOptions) {
    super(message, 81, options);
  }
}

export class FatalCancellationError extends FatalError {
  override name = 'FatalCancellationError';

  constructor(message: string, options?: ErrorOptions) {
    super(message, 130, options);
  }
}

/** The user has seen the text of this failure; the program still has to end with its code. */
export class AlreadyReportedError extends Error {
  override name = 'AlreadyReportedError';
  readonly exitCode: number;

  constructor(cause: unknown, exitCode = 1) {
    super(getErrorMessage(cause), { cause });
    this.exitCode = exitCode;
  }
}
