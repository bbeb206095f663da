/*
 * Schedules a prompt for later by a cron expression, either for this session or beyond it.
 * Validation parses the expression, the confirmation shows the user the schedule together with the
 * full prompt, and execution hands the job to the session's scheduler or to the durable store. The
 * sentence about expiry is built in one place and used both in the tool description and in the
 * result, so that the model reads the same limit before and after.
 */
import type { Config } from '../../config/config.ts';
import { describeSchedule, nextFireTime, parseCron } from '../../scheduling/cronExpression.ts';
import { getSchedules } from '../../scheduling/sessionSchedules.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { cutText } from '../../utils/text/formatters.ts';
import { defineTool } from '../base/defineTool.ts';
import { BaseToolInvocation } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import { createFailure } from '../base/toolResults.ts';
import {
  Kind,
  type PermissionDecision,
  type ToolCallConfirmationDetails,
  type ToolResult,
} from '../base/toolTypes.ts';

export interface CronCreateParams {
  cron: string;
  prompt: string;
  recurring?: boolean;
  durable?: boolean;
  name?: string;
}

const DESCRIPTION = `Schedules a prompt for yourself: once or again and again, by a cron expression in local time (minute, hour, day of the month, month, day of the week). When it is due and nobody works, it reaches you as a new prompt.

- "remind me at 15:30" is one time: \`30 15 <today's day> <this month> *\` with recurring false.
- "every morning on weekdays" is \`0 9 * * 1-5\` with recurring true.
- It ends with this session unless durable is true; use that only when the user wants it to outlive the session.
- Write the prompt so that it can be understood without this conversation.`;

const SCHEMA = {
  type: 'object',
  properties: {
    cron: { type: 'string', description: 'Five fields, such as "*/10 * * * *".' },
    prompt: { type: 'string', minLength: 1, description: 'What you will be asked to do.' },
    recurring: { type: 'boolean', description: 'False for one time (default true).' },
    durable: { type: 'boolean', description: 'Survives the end of this session (default false).' },
    name: { type: 'string', maxLength: 128, description: 'A short name that the user sees.' },
  },
  required: ['cron', 'prompt'],
};

export const CronCreateTool = defineTool<CronCreateParams>({
  name: ToolNames.CRON_CREATE,
  // A function, since the age limit comes from the config and is not known when this module loads.
  description: config => `${DESCRIPTION}\n- ${describeExpiry(config.getCronRecurringMaxAgeDays())}`,
  kind: Kind.Other,
  schema: SCHEMA,
  shouldDefer: true,
  searchHint: 'cron create schedule remind later every day hour recurring prompt loop',
  validate({ cron }) {
    try {
      // The parsed value is not needed here. What counts is whether parsing throws, and the
      // parser's own message then goes to the model.
      parseCron(cron);
      return null;
    } catch (error) {
      return getErrorMessage(error);
    }
  },
  invoke: (params, config) => new CronCreateInvocation(params, config),
});

/** For the model to pass on: a forgotten schedule costs money. */
export function describeExpiry(maxAgeDays: number | undefined = Number.POSITIVE_INFINITY): string {
  // A missing limit becomes infinity through the default, so "not set" and "infinite" both end
  // here.
  if (!Number.isFinite(maxAgeDays)) {
    return 'Recurring tasks never auto-expire in this configuration — they keep firing until deleted with cron_delete. Tell the user the job runs until cancelled when scheduling recurring jobs.';
  }
  // The span appears twice in the text below: 1 gives "1 day", 7 gives "7 days".
  const span = maxAgeDays === 1 ? '1 day' : `${maxAgeDays} days`;
  return `Recurring tasks auto-expire after ${span} — they fire one final time, then are deleted. This bounds how long a forgotten schedule keeps firing. Tell the user about the ${span} limit when scheduling recurring jobs.`;
}

class CronCreateInvocation extends BaseToolInvocation<CronCreateParams> {
  private readonly config: Config;

  constructor(params: CronCreateParams, config: Config) {
    super(params);
    this.config = config;
  }

  getDescription(): string {
    // The default for recurring is repeated in the confirmation and in execute. The three must
    // agree, or the user would approve another schedule than the one that is created.
    const { cron, prompt, name, durable, recurring = true } = this.params;
    const kept = durable ? ', also after this session' : '';
    return `${describeSchedule(cron, recurring)}${kept}: ${name ?? cutText(prompt, 100)}`;
  }

  /** It makes the agent act later, when the user may be away. */
  override async getDefaultPermission(): Promise<PermissionDecision> {
    return 'ask';
  }

  /** The user agrees to what will be done then, and not to a name for it. */
  override async getConfirmationDetails(): Promise<ToolCallConfirmationDetails> {
    const { cron, prompt, recurring = true, durable, name } = this.params;
    const facts = [
      describeSchedule(cron, recurring),
      recurring ? 'again and again' : 'once',
      ...(durable ? ['also after this session'] : []),
      ...(name ? [`called "${name}"`] : []),
    ];
    return {
      type: 'info',
      title: 'Schedule this prompt?',
      // The answer leaves nothing to remember: execute works from the parameters alone.
      onConfirm: async () => {},
      prompt: `${facts.join(', ')}: ${prompt}`,
    };
  }

  async execute(): Promise<ToolResult> {
    const { cron, prompt, recurring = true, durable = false, name } = this.params;
    const schedules = await getSchedules(this.config);
    // A job that lives only in the session would be lost when such a run ends, so it is refused
    // before anything is created. A durable one passes, and the message shows the model that way
    // out.
    if (!durable && !schedules.mayWait) {
      return createFailure('This run ends with its answer. Make it durable.');
    }
    try {
      const { scheduler } = schedules;
      // Awaited inside the try block, so that a failed durable job becomes a failure the model can
      // read instead of a rejected promise.
      const job = durable
        ? await schedules.createDurable(cron, prompt, recurring, name)
        : scheduler.create(cron, prompt, recurring, name);
      // Counted from now, in local time. For "0 9 * * 1-5", created on a Friday at 10:00, this is
      // Monday at 9:00. It is printed only for recurring jobs.
      const next = nextFireTime(cron, new Date()).toLocaleString();
      const expiry = recurring
        ? `\n${describeExpiry(this.config.getCronRecurringMaxAgeDays())}`
        : '';
      const text = `Job ${job.id} is scheduled: ${describeSchedule(cron, recurring)}${recurring ? `, next at ${next}` : ''}.`;
      // The note on expiry goes to the model, which is to pass it on. The display gets only the
      // line about the job.
      return { llmContent: text + expiry, returnDisplay: text };
    } catch (error) {
      return createFailure(getErrorMessage(error));
    }
  }
}
