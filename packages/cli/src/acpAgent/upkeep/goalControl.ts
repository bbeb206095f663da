import { RequestError } from '@agentclientprotocol/sdk';
import type { Config } from '@tarn-code/core/config/config';
import { admitText } from '@tarn-code/core/engine/conversation/admitText';
import { parseGoalControlRequest } from '@tarn-code/core/goals/goalControlRequest';
import { GoalConflictError, GoalInvalidTransitionError } from '@tarn-code/core/goals/goalErrors';
import { EMPTY_GOAL_SNAPSHOT } from '@tarn-code/core/goals/goalState';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { invalidParams } from '../requestErrors.ts';

/** Sets, changes or ends the goal of a session at the wish of its client. */
export async function dispatchGoalControl(config: Config, request: unknown): Promise<object> {
  const control = parseGoalControlRequest(request);
  if (!control) throw invalidParams('Invalid Goal control request');
  if (NEEDS_TRUST.has(control.action) && config.isTrustedFolder() !== true) {
    throw new RequestError(-32003, 'Workspace is not trusted.', {
      errorKind: 'untrusted_workspace',
      httpStatus: 403,
    });
  }
  if ('objective' in control) {
    await admitText(control.objective, config).catch(error => {
      throw invalidParams(getErrorMessage(error));
    });
  }
  try {
    const { startGoalTurns } = await import('@tarn-code/core/goals/goalTurns');
    const runtime = await startGoalTurns(config);
    return await runtime.dispatch(control);
  } catch (error) {
    throw mapGoalControlError(error, config);
  }
}

const NEEDS_TRUST: ReadonlySet<string> = new Set(['create', 'replace', 'edit', 'resume']);

function mapGoalControlError(error: unknown, config: Config): RequestError {
  if (error instanceof GoalConflictError) return describeGoal(-32009, error, 'goal_conflict');
  if (error instanceof GoalInvalidTransitionError) {
    return describeGoal(-32009, error, 'goal_invalid_transition');
  }
  const message = error instanceof Error ? error.message : 'Goal persistence failed';
  const current = config.getGoalRuntime()?.getSnapshot() ?? EMPTY_GOAL_SNAPSHOT;
  return new RequestError(-32603, message, { errorKind: 'goal_persist_failed', current });
}

function describeGoal(
  code: number,
  { message, current }: GoalConflictError | GoalInvalidTransitionError,
  errorKind: string,
): RequestError {
  return new RequestError(code, message, { errorKind, current });
}
