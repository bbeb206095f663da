import type { Config } from '../../config/config.ts';
import { getSchedules } from '../../scheduling/sessionSchedules.ts';
import {
  clampWakeupSeconds,
  WAKEUP_MAX_SECONDS,
  WAKEUP_MIN_SECONDS,
} from '../../scheduling/wakeups.ts';
import { BaseDeclarativeTool, BaseToolInvocation } from '../base/toolBase.ts';
import { ToolDisplayNames, ToolNames } from '../base/toolNames.ts';
import { Kind, type ToolResult } from '../base/toolTypes.ts';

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

export class LoopWakeupTool extends BaseDeclarativeTool<LoopWakeupParams> {
  private readonly config: Config;

  constructor(config: Config) {
    super(
      ToolNames.LOOP_WAKEUP,
      ToolDisplayNames.LOOP_WAKEUP,
      DESCRIPTION,
      Kind.Other,
      SCHEMA,
      true,
      false,
      true,
      false,
      'loop wakeup wait later again delay sleep check back',
    );
    this.config = config;
  }

  protected createInvocation(params: LoopWakeupParams): LoopWakeupInvocation {
    return new LoopWakeupInvocation(params, this.config);
  }
}

class LoopWakeupInvocation extends BaseToolInvocation<LoopWakeupParams> {
  private readonly config: Config;

  constructor(params: LoopWakeupParams, config: Config) {
    super(params);
    this.config = config;
  }

  getDescription(): string {
    return `Go on in ${describeDelay(this.params.delay_seconds)}`;
  }

  async execute(): Promise<ToolResult> {
    const { delay_seconds: asked, prompt } = this.params;
    const schedules = await getSchedules(this.config);
    const { id, fireAtMs } = schedules.scheduleWakeup(asked, prompt);
    const seconds = clampWakeupSeconds(asked);
    const change =
      seconds === asked
        ? ''
        : ` You asked for ${describeDelay(asked)}; ${seconds}s is what is allowed.`;
    const time = new Date(fireAtMs).toLocaleTimeString();
    const text = `Wakeup ${id} comes in ${seconds}s, at ${time}.${change}`;
    return { llmContent: text, returnDisplay: text };
  }
}

function describeDelay(seconds: number): string {
  return Number.isFinite(seconds) ? `${seconds}s` : `${seconds}`;
}
