import type { SessionValues } from '../../config/values.ts';
import { ACP_REPEATED_TOOL_FAILURE_GUARD_ENV } from '../../runtime/envKeys.ts';

/** What is done about a call that fails again and again: nothing, a word to the model, or the end. */
export type FailureGuardMode = 'off' | 'advise' | 'enforce';

/** Programs that drive sessions for others may want to watch for such calls themselves. */
export function getFailureGuardMode(
  config: Pick<SessionValues, 'getExperimentalZedIntegration'>,
  env: NodeJS.ProcessEnv = process.env,
): FailureGuardMode {
  const wanted = config.getExperimentalZedIntegration()
    ? env[ACP_REPEATED_TOOL_FAILURE_GUARD_ENV]?.trim().toLowerCase()
    : undefined;
  return MODES.find(mode => mode === wanted) ?? 'enforce';
}

const MODES: readonly FailureGuardMode[] = ['off', 'advise', 'enforce'];
