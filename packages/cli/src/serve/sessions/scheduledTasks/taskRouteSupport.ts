/** What several changes of the scheduled tasks need: names, comparisons, and ways back. */
import { isDeepStrictEqual } from 'node:util';
import { parseCron } from '@tarn-code/core/scheduling/cronExpression';
import {
  type DurableCronTask,
  updateCronTasks,
} from '@tarn-code/core/scheduling/scheduledTaskFile';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { cutText } from '@tarn-code/core/utils/text/formatters';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { RequestError } from '../../http/requestParsing.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { storedSessions } from '../storedSessions.ts';

/** How the session of a run is called. */
export function scheduledTaskSessionName(label: string): string {
  const name = sanitizeLine(label);
  return name.length > MAX_SESSION_NAME ? `${cutText(name, MAX_SESSION_NAME - 1)}…` : name;
}

/** The same text for schedules that come at the same times. Nothing for what is no schedule. */
export function canonicalCron(expression: string): string | undefined {
  try {
    const fields = parseCron(expression);
    const { minutes, hours, daysOfMonth, months, daysOfWeek } = fields;
    const sets = [minutes, hours, daysOfMonth, months, daysOfWeek];
    return [
      ...sets.map(set => [...set].sort((a, b) => a - b).join()),
      fields.isAnyDayOfMonth ? 'W' : '',
      fields.isAnyDayOfWeek ? 'W' : '',
    ].join('|');
  } catch {
    return undefined;
  }
}

/** Of a task, as it stands in a body. */
export function parseNameField(name: unknown): string | undefined {
  if (name === undefined || name === null) return undefined;
  if (typeof name !== 'string') throw new RequestError('`name` must be a string');
  const trimmed = name.trim();
  if (trimmed.length <= MAX_TASK_NAME) return trimmed || undefined;
  throw new RequestError(`\`name\` exceeds ${MAX_TASK_NAME}-character limit`);
}

/** Takes back a change, unless somebody else has changed the list since. Never fails. */
export async function rollbackCronMutation(
  { workspaceCwd }: Pick<WorkspaceRuntime, 'workspaceCwd'>,
  { before, written }: TaskListChange,
  route: string,
): Promise<void> {
  try {
    await updateCronTasks(workspaceCwd, tasks =>
      isDeepStrictEqual(tasks, written) ? [...before] : tasks,
    );
  } catch (error) {
    const reason = getErrorMessage(error);
    writeStderrLineSafe(
      `tarn serve: ${route} failed to roll back a stale task mutation: ${reason}`,
    );
  }
}

export interface TaskListChange {
  before: readonly DurableCronTask[];
  written: readonly DurableCronTask[];
}

/** Nothing is left of a session that was made for a run which did not begin. Never fails. */
export async function teardownBoundSession(
  runtime: WorkspaceRuntime,
  sessionId: string,
): Promise<void> {
  await runtime.bridge.closeSession(sessionId).catch(() => {});
  const isRemoved = await storedSessions(runtime)
    .removeSession(sessionId)
    .catch(() => false);
  if (isRemoved) runtime.bridge.markSessionCatalogChanged();
}

const MAX_SESSION_NAME = 200;
const MAX_TASK_NAME = 128;
