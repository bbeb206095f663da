/** What the tools for the list of a team have in common. */
import type { TeamManager } from '../../agents/team/teamManager.ts';
import {
  assertValidTaskId,
  listTasks,
  normalizeTaskId,
  type TeamTask,
} from '../../agents/team/teamTasks.ts';
import type { Config } from '../../config/config.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { BaseToolInvocation } from '../base/toolBase.ts';
import { createFailure } from '../base/toolResults.ts';
import type { InfoConfirmationDetails, ToolResult } from '../base/toolTypes.ts';

const MAX_CONFIRMED_TEXT = 2_000;

/**
 * Frame for the tools that work on the team's list. A subclass writes `work`, which may assume a
 * team and refuses by throwing.
 */
export abstract class TeamTaskInvocation<Params extends object> extends BaseToolInvocation<Params> {
  protected readonly config: Config;

  constructor(params: Params, config: Config) {
    super(params);
    this.config = config;
  }

  async execute(): Promise<ToolResult> {
    try {
      const team = this.config.getActiveTeam();
      // Thrown inside the `try`, so that the model gets it as a failed result like any other
      // refusal.
      if (!team) throw new Error('There is no team, and so no list of tasks.');
      // The `await` is needed: a promise returned without it would reject outside this `try`, and
      // the error would escape the `catch`.
      return await this.work(team);
    } catch (error) {
      return createFailure(getErrorMessage(error));
    }
  }

  protected abstract work(team: TeamManager): Promise<ToolResult>;
}

/** A teammate does what stands in the task, so the user sees all of it and not only a title. */
export function describeConfirmation(
  title: string,
  lines: readonly string[],
  description: string | undefined,
): InfoConfirmationDetails {
  // The empty string makes a blank line before the description. Without a description both are
  // left out.
  const text = description === undefined ? [] : ['', truncateForConfirmation(description)];
  return {
    type: 'info',
    title,
    prompt: [...lines, ...text].join('\n'),
    onConfirm: async () => {},
  };
}

export function truncateForConfirmation(text: string): string {
  // Exactly 2,000 characters are shown whole; of 2,300 the first 2,000 are, followed by "… (300
  // more characters)".
  if (text.length <= MAX_CONFIRMED_TEXT) return text;
  const rest = text.length - MAX_CONFIRMED_TEXT;
  return `${text.slice(0, MAX_CONFIRMED_TEXT)}\n… (${rest} more characters)`;
}

/** Fails for an id that means no task of the list. */
export async function readTaskIds(team: string, ids: readonly string[] = []): Promise<string[]> {
  // The list is read once for all the ids, even when there are none.
  const known = new Set((await listTasks(team)).map(({ id }) => id));
  // Keeps order and duplicates, and throws at the first bad id, so a caller gets all of them or
  // nothing.
  return ids.map(given => {
    const id = normalizeTaskId(given);
    assertValidTaskId(id);
    if (!known.has(id)) throw new Error(`There is no task #${id}.`);
    return id;
  });
}

export function describeTask({ id, status, owner, subject, blockedBy }: TeamTask): string {
  const by = owner === undefined ? '' : ` ${owner}`;
  // With an owner and two blockers the line reads "#7 [pending ann] Add tests (waits for #3, #4)";
  // without them, "#7 [pending] Add tests".
  const waits =
    blockedBy.length > 0 ? ` (waits for ${blockedBy.map(it => `#${it}`).join(', ')})` : '';
  return `#${id} [${status}${by}] ${subject}${waits}`;
}
