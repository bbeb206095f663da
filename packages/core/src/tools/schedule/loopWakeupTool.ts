/*
 * Offers the model one delayed waking with a prompt of its own. `run` hands the asked delay and
 * the prompt to the schedules of the session, then tells the model the id, the clock time and the
 * delay that counts. The clamp is repeated here so that the answer can say when it differs from
 * what was asked.
 */
import { getSchedules } from '../../scheduling/sessionSchedules.ts';
import {
  clampWakeupSeconds,
  WAKEUP_MAX_SECONDS,
  WAKEUP_MIN_SECONDS,
} from '../../scheduling/wakeups.ts';
import { defineTool } from '../base/defineTool.ts';
import { ToolNames } from '../base/toolNames.ts';
import { createResult } from '../base/toolResults.ts';
import { Kind } from '../base/toolTypes.ts';

export interface LoopWakeupParams {
  delay_seconds: number;
  prompt: string;
}

const DESCRIPTION = `Wakes you once, after a delay, with the prompt you give: for a loop that chooses its own pace, or to look again later at something that can't tell you by itself. A new wakeup takes the place of a pending one with the same prompt. Choose the delay by what you wait for; each waking costs a request. End your answer afterwards.`;

const SCHEMA = {
  type: 'object',
  properties: {
    delay_seconds: {
      type: 'number',
      description: `Between ${WAKEUP_MIN_SECONDS} and ${WAKEUP_MAX_SECONDS}.`,
    },
    prompt: { type: 'string', minLength: 1, description: 'What you will read then.' },
  },
  required: ['delay_seconds', 'prompt'],
};

export const LoopWakeupTool = defineTool<LoopWakeupParams>({
  name: ToolNames.LOOP_WAKEUP,
  description: DESCRIPTION,
  kind: Kind.Other,
  schema: SCHEMA,
  shouldDefer: true,
  searchHint: 'loop wakeup wait later again delay sleep check back',
  describe(params) {
    return `Go on in ${describeDelay(params.delay_seconds)}`;
  },
  async run({ delay_seconds: asked, prompt }, config) {
    const schedules = await getSchedules(config);
    // The delay goes in as it was asked. The clamped value below serves the answer only.
    const { id, fireAtMs } = schedules.scheduleWakeup(asked, prompt);
    const seconds = clampWakeupSeconds(asked);
    // For NaN the note appears whatever the clamp gives, since NaN equals nothing, not even
    // itself.
    const change =
      seconds === asked
        ? ''
        : ` You asked for ${describeDelay(asked)}; ${seconds}s is what is allowed.`;
    const time = new Date(fireAtMs).toLocaleTimeString();
    return createResult(`Wakeup ${id} comes in ${seconds}s, at ${time}.${change}`);
  },
});

/**
 * NaN and Infinity stand without the unit, which would only make a word like "Infinitys" of them.
 */
function describeDelay(seconds: number): string {
  return Number.isFinite(seconds) ? `${seconds}s` : `${seconds}`;
}
