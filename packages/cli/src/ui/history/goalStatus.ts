import type { Config } from '@tarn-code/core/config/config';

export const GOAL_STATUS_KINDS = [
  'set',
  'achieved',
  'cleared',
  'failed',
  'aborted',
  'paused',
  'checking',
] as const;
export type GoalStatusKind = (typeof GOAL_STATUS_KINDS)[number];

/** After these the goal is over. */
export const TERMINAL_GOAL_STATUS_KINDS: readonly GoalStatusKind[] = [
  'achieved',
  'aborted',
  'failed',
];

export function isGoalStatusKind(value: unknown): value is GoalStatusKind {
  return GOAL_STATUS_KINDS.some(kind => kind === value);
}

export function isTerminalGoalStatusKind(kind: GoalStatusKind): boolean {
  return TERMINAL_GOAL_STATUS_KINDS.includes(kind);
}

/** What made a goal change, and whether people are told. The silent ones come with every turn. */
const GOAL_STATE_CAUSES = {
  create: true,
  replace: true,
  edit: true,
  pause: true,
  resume: true,
  clear: true,
  complete: true,
  blocked: true,
  usage_limited: true,
  migrated: true,
  verifier_reject: true,
  verifier_accept: false,
  turn_finished: false,
  checkpoint: false,
} as const;
export type GoalStateCause = keyof typeof GOAL_STATE_CAUSES;

export function isGoalStateCause(value: unknown): value is GoalStateCause {
  return typeof value === 'string' && Object.hasOwn(GOAL_STATE_CAUSES, value);
}

export function shouldDisplayGoalStateCause(cause: GoalStateCause): boolean {
  return GOAL_STATE_CAUSES[cause];
}

/** False when the session's goal was not read in time. Without a limit it waits as long as it takes. */
export async function waitForGoalRuntime(
  config: Pick<Config, 'getGoalRuntimeReady'>,
  { timeoutMs = 0 }: { timeoutMs?: number } = {},
): Promise<boolean> {
  const ready = awaitReadiness(config);
  if (!(timeoutMs > 0)) return ready;
  let timer: NodeJS.Timeout | undefined;
  const expiry = new Promise<boolean>(resolve => {
    timer = setTimeout(resolve, timeoutMs, false);
    timer.unref();
  });
  return Promise.race([ready, expiry]).finally(() => clearTimeout(timer));
}

async function awaitReadiness(config: Pick<Config, 'getGoalRuntimeReady'>): Promise<true> {
  try {
    await config.getGoalRuntimeReady();
  } catch (error) {
    // Such a session goes on without a goal.
    if (!isGoalPersistenceUnavailable(error)) throw error;
  }
  return true;
}

function isGoalPersistenceUnavailable(error: unknown): boolean {
  return error instanceof Error && error.name === 'GoalPersistenceUnavailableError';
}
