/*
 * Reads what follows `/goal` and shows, sets, edits, pauses, resumes or clears the goal of the
 * session. `goal` parses the text, waits for the goal runtime and leaves the rest to `run`, which
 * takes a snapshot before it dispatches the request. That earlier snapshot tells afterwards
 * whether the change has a row of its own and which objective was replaced. Errors thrown on the
 * way become messages.
 */
import type { Config } from '@tarn-code/core/config/config';
import type { GoalRuntime } from '@tarn-code/core/goals/goalRuntime';
import type { GoalControlRequest } from '@tarn-code/core/goals/goalRuntimeTypes';
import type { GoalSnapshot } from '@tarn-code/core/goals/goalState';
import { formatGoalState } from '@tarn-code/core/goals/goalText';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { waitForGoalRuntime } from '../../ui/history/goalStatus.ts';
import type { CommandAction } from '../model/slashCommand.ts';

export type GoalCommand =
  | { kind: 'status' }
  | { kind: 'pause' | 'resume' | 'clear' }
  | { kind: 'set' | 'edit'; objective: string }
  | { kind: 'error'; message: string };

const RESTORE_MS = 10_000;
const CLEAR_KEYWORDS: readonly string[] = ['clear', 'cancel', 'stop', 'reset'];

export function parseGoalCommand(args: string): GoalCommand {
  const text = args
    .trim()
    .replace(/^\/goal(?=\s|$)/i, '')
    .trim();
  if (!text) return { kind: 'status' };
  const [first = '', ...rest] = text.split(/\s+/);
  const keyword = first.toLowerCase();
  // After `set` or `edit` each run of white space becomes one space; an objective without a
  // keyword keeps its own.
  const objective = rest.join(' ');
  if (keyword === 'set' || keyword === 'edit') {
    if (objective) return { kind: keyword, objective };
    return { kind: 'error', message: `\`/goal ${keyword}\` requires an objective.` };
  }
  // These words count only when they stand alone: `pause` pauses, `pause the build` is a new
  // objective.
  if (!objective && (keyword === 'pause' || keyword === 'resume')) return { kind: keyword };
  if (!objective && CLEAR_KEYWORDS.includes(keyword)) return { kind: 'clear' };
  return { kind: 'set', objective: text };
}

export const goal: CommandAction = async ({ services, executionMode, abortSignal }, args) => {
  const answer = (content: string, messageType: 'info' | 'error' = 'info') =>
    ({ type: 'message', messageType, content }) as const;
  const command = parseGoalCommand(args);
  const { config } = services;
  if (command.kind === 'error') return answer(command.message, 'error');
  if (!config) return answer('The session is still starting.', 'error');
  try {
    if (!(await waitForGoalRuntime(config, { timeoutMs: RESTORE_MS }))) {
      return answer('The goal of this session is still being read. Try again in a moment.');
    }
    const text = await run(command, config, executionMode === 'interactive', abortSignal);
    // An empty text means that a row already shows the change, so no message is added.
    return text ? answer(text) : undefined;
  } catch (error) {
    return answer(getErrorMessage(error), 'error');
  }
};

type ValidCommand = Exclude<GoalCommand, { kind: 'error' }>;
type ChangingCommand =
  { kind: 'pause' | 'resume' | 'clear' } | Extract<GoalCommand, { objective: string }>;

/** A screen shows each change of a goal as a row of its own. */
async function run(
  command: ValidCommand,
  config: Config,
  hasRows: boolean,
  signal: AbortSignal | undefined,
): Promise<string | undefined> {
  const { kind } = command;
  const known = config.getGoalRuntime()?.getSnapshot() ?? NO_GOAL;
  if (command.kind === 'status') return formatGoalState(known, 'get');
  // All but `set` need a goal to work on. Without one the answer is that of the status, and
  // nothing is dispatched.
  if (kind !== 'set' && !known.goal) return formatGoalState(known, 'get');
  if ('objective' in command) {
    // Comes before the dispatch, so that the old goal stays as it was when this throws.
    const { admitText } = await import('@tarn-code/core/engine/conversation/admitText');
    await admitText(command.objective, config, signal);
  }
  const { startGoalTurns } = await import('@tarn-code/core/goals/goalTurns');
  const runtime = await startGoalTurns(config);
  const { snapshot } = await runtime.dispatch(toRequest(command, runtime));
  const { goal: former } = known;
  // `updatedAt` stays the same when the request changed nothing; no new row can be expected then,
  // and the text is given even on a screen.
  const isShown = hasRows && snapshot.goal?.updatedAt !== former?.updatedAt;
  // A completed goal is not reported as replaced, as no open work is given up with it.
  const isLost = kind === 'set' && former && former.status !== 'complete';
  const texts = [
    ...(isShown ? [] : [formatGoalState(snapshot, kind)]),
    ...(isLost ? [`It takes the place of: ${former.objective}`] : []),
  ];
  return texts.join('\n');
}

const NO_GOAL: Pick<GoalSnapshot, 'goal'> = { goal: null };

function toRequest(command: ChangingCommand, runtime: GoalRuntime): GoalControlRequest {
  switch (command.kind) {
    case 'set': {
      const { objective } = command;
      // Asks the runtime itself, not the earlier snapshot, because a goal may have come or gone
      // during the waits in between.
      return { action: runtime.getSnapshot().goal ? 'replace' : 'create', objective };
    }
    case 'edit':
      return { action: 'edit', objective: command.objective };
    default:
      return { action: command.kind };
  }
}
