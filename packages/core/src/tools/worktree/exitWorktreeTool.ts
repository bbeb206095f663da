/*
 * Takes the session out of its worktree, or removes a worktree with its branch, be it the
 * session's own or another one. The slug is settled when the invocation is built, and both the
 * question and execute look up the target from it. When changes may be discarded, the question
 * counts what would be lost and remembers it, and execute passes on that same count as what the
 * user has accepted. Removal is refused while a background command or agent still runs in the
 * folder.
 */
import type { Config } from '../../config/config.ts';
import { getActiveWorktree } from '../../git/worktrees/activeWorktree.ts';
import type { WorktreeLosses } from '../../git/worktrees/worktreeLosses.ts';
import { getSidecarPath } from '../../sessions/store/sessionPaths.ts';
import { defineTool } from '../base/defineTool.ts';
import { BaseToolInvocation } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import { createResult } from '../base/toolResults.ts';
import {
  type InfoConfirmationDetails,
  Kind,
  type PermissionDecision,
  type ToolResult,
} from '../base/toolTypes.ts';
import type { ManagedWorktree } from './managedWorktree.ts';

export interface ExitWorktreeParams {
  name?: string;
  remove?: boolean;
  discard_changes?: boolean;
}

const DESCRIPTION = `Leaves the worktree in which the session works and goes back to the user's own folder. The worktree and its branch stay, unless you remove them.`;

const SCHEMA = {
  type: 'object',
  properties: {
    name: { type: 'string', description: 'The worktree. That of the session if left out.' },
    remove: {
      type: 'boolean',
      description: 'Delete the worktree and its branch. Refused while something would be lost.',
    },
    discard_changes: {
      type: 'boolean',
      description:
        'With remove: delete also what is not committed, and commits that are on no other branch. Only when the user has said so.',
    },
  },
  additionalProperties: false,
};

export const ExitWorktreeTool = defineTool<ExitWorktreeParams>({
  name: ToolNames.EXIT_WORKTREE,
  description: DESCRIPTION,
  kind: Kind.Other,
  schema: SCHEMA,
  validate({ name }, config) {
    // Without a name there must be a worktree of the session to fall back on.
    return name || getActiveWorktree(config) ? null : 'The session does not work in a worktree.';
  },
  invoke: (params, config) => new ExitWorktreeInvocation(params, config),
});

class ExitWorktreeInvocation extends BaseToolInvocation<ExitWorktreeParams> {
  private readonly config: Config;
  private readonly slug: string;
  /** As the question has told them. */
  private shownLosses: WorktreeLosses | undefined;

  constructor(params: ExitWorktreeParams, config: Config) {
    super(params);
    this.config = config;
    // Fixed here because the session may no longer have an active worktree once execute has left
    // it, while the closing text still needs the name.
    this.slug = params.name ?? getActiveWorktree(config)?.slug ?? '';
  }

  getDescription(): string {
    return `${this.params.remove ? 'Remove' : 'Leave'} worktree ${this.slug}`;
  }

  override async getDefaultPermission(): Promise<PermissionDecision> {
    // Leaving deletes nothing and can be undone by entering again, so only removal asks.
    return this.params.remove ? 'ask' : 'allow';
  }

  /** Only the user gives his work away, in whichever mode. */
  override requiresUserInteraction(): boolean {
    // Both flags are needed: discard_changes without remove deletes nothing and has no effect.
    return Boolean(this.params.remove && this.params.discard_changes);
  }

  override async getConfirmationDetails(): Promise<InfoConfirmationDetails> {
    const { path, branch } = await this.findTarget();
    // Apart from the text for the warning, this call stores the counted losses that execute uses
    // later.
    const losses = this.params.remove ? await this.describeLosses() : '';
    return {
      type: 'info',
      title: this.params.remove ? 'Remove Worktree' : 'Leave Worktree',
      prompt: `${this.getDescription()}: ${path}, branch ${branch}`,
      ...(losses && { warnings: [`This deletes for good: ${losses}.`] }),
      ...(this.requiresUserInteraction() && { hideAlwaysAllow: true }),
      onConfirm: async () => {},
    };
  }

  async execute(): Promise<ToolResult> {
    const { remove = false, discard_changes: mayDiscard = false } = this.params;
    const target = await this.findTarget();
    // Comes before any step that leaves or deletes, so a refusal changes nothing. Just leaving is
    // allowed while something runs, since the folder stays.
    if (remove) this.assertNothingRunsIn(target.path);
    // What the user saw in the question takes precedence over a new count, because changes made
    // since then were not agreed to. A count is made here only if no question was put. Without
    // discard_changes this stays undefined: no loss is accepted.
    const acceptedLosses = mayDiscard
      ? (this.shownLosses ?? (await this.countLosses()))
      : undefined;
    // Every session knows the tool, and few call it.
    const { leaveUserWorktree, removeWorktreeOfOthers } = await import(
      '../../git/worktrees/userWorktrees.ts'
    );
    // The session's own worktree has to be left before it can go, while another one is removed
    // without moving the session. If the session works in "fix" and the call names "old", remove
    // deletes "old"; without remove there is nothing to leave, and the answer says so.
    if (getActiveWorktree(this.config)?.slug === this.slug) {
      await leaveUserWorktree(this.config, { remove, acceptedLosses });
    } else if (remove) {
      await removeWorktreeOfOthers(this.config, toSession(target), { acceptedLosses });
    } else {
      return createResult(`The session does not work in the worktree "${this.slug}".`);
    }
    const fate = remove
      ? 'is removed, with its branch'
      : `stays at ${target.path}, on the branch ${target.branch}`;
    // Built after the session has moved, so the working folder named below is the one that holds
    // from now on.
    const text = `The worktree "${this.slug}" ${fate}.`;
    return {
      llmContent: `${text} The working folder is ${this.config.getTargetDir()}.`,
      returnDisplay: text,
    };
  }

  /** What it writes later would lie in a folder at which nobody looks. */
  private assertNothingRunsIn(path: string): void {
    const { config } = this;
    const command = config.getBackgroundShellRegistry()?.findRunningIn(path);
    const agent = config.getBackgroundTaskRegistry()?.findRunningIn(path);
    // Either one is enough to refuse. If both are running, the message names the command only, and
    // the agent comes up at the next attempt.
    if (!command && !agent) return;
    const what = command
      ? `a background command still runs there (${command.shellId})`
      : `an agent still works there (${agent?.agentId})`;
    throw new Error(
      `The worktree "${this.slug}" was not removed: ${what}. Wait for its end, or stop it with ${ToolNames.TASK_STOP}.`,
    );
  }

  private async findTarget(): Promise<ManagedWorktree> {
    const { config } = this;
    const { resolveManagedWorktree } = await import('./managedWorktree.ts');
    // The sidecar path belongs to this session's ID and is handed over with the slug to find the
    // worktree.
    const sidecar = getSidecarPath(config.getStorage(), 'worktree', config.getSessionId());
    return resolveManagedWorktree(config.getTargetDir(), this.slug, sidecar);
  }

  private async describeLosses(): Promise<string> {
    // Without discard_changes nothing is counted or warned about, as the removal is then refused
    // while something would be lost.
    if (!this.params.discard_changes) return '';
    const { describeLosses, hasLosses } = await import('../../git/worktrees/worktreeLosses.ts');
    const losses = await this.countLosses();
    // Stored even when the count finds no losses, so that execute holds to "nothing" as the
    // accepted state.
    this.shownLosses = losses;
    return hasLosses(losses) ? describeLosses(losses) : '';
  }

  private async countLosses(): Promise<WorktreeLosses> {
    const { countWorktreeLosses } = await import('../../git/worktrees/worktreeLosses.ts');
    return countWorktreeLosses(toSession(await this.findTarget()));
  }
}

function toSession({ slug, path, branch, root }: ManagedWorktree) {
  // Gives the target the field names that the worktree functions expect; the root of the
  // repository serves as the folder from which the session came.
  return { slug, worktreePath: path, worktreeBranch: branch, originalCwd: root };
}
