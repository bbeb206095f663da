import type { Config } from '../../config/config.ts';
import { BaseDeclarativeTool, BaseToolInvocation } from '../base/toolBase.ts';
import { ToolDisplayNames, ToolNames } from '../base/toolNames.ts';
import {
  type InfoConfirmationDetails,
  Kind,
  type PermissionDecision,
  type ToolResult,
} from '../base/toolTypes.ts';

export interface EnterWorktreeParams {
  name?: string;
  pull_request?: string;
}

const DESCRIPTION = `Makes a git worktree with a branch of its own and goes on working there, so that the user's files stay as they are. Use it only when the user asks for a worktree, or for the files of a pull request. Go back with ${ToolNames.EXIT_WORKTREE}.`;

const SCHEMA = {
  type: 'object',
  properties: {
    name: {
      type: 'string',
      description: 'A short name such as fix-login. Made up if left out.',
    },
    pull_request: {
      type: 'string',
      description: 'Instead of a name: "#42" or the address of a pull request.',
    },
  },
  additionalProperties: false,
};

export class EnterWorktreeTool extends BaseDeclarativeTool<EnterWorktreeParams> {
  private readonly config: Config;

  constructor(config: Config) {
    const { ENTER_WORKTREE: displayName } = ToolDisplayNames;
    super(ToolNames.ENTER_WORKTREE, displayName, DESCRIPTION, Kind.Other, SCHEMA);
    this.config = config;
  }

  protected override validateToolParamValues(params: EnterWorktreeParams): string | null {
    return params.name && params.pull_request ? 'Give either name or pull_request.' : null;
  }

  protected createInvocation(params: EnterWorktreeParams): EnterWorktreeInvocation {
    return new EnterWorktreeInvocation(params, this.config);
  }
}

class EnterWorktreeInvocation extends BaseToolInvocation<EnterWorktreeParams> {
  private readonly config: Config;

  constructor(params: EnterWorktreeParams, config: Config) {
    super(params);
    this.config = config;
  }

  getDescription(): string {
    const { name, pull_request: pullRequest } = this.params;
    return pullRequest ? `Work on pull request ${pullRequest}` : `Work in worktree ${name ?? ''}`;
  }

  override async getDefaultPermission(): Promise<PermissionDecision> {
    return 'ask';
  }

  override async getConfirmationDetails(): Promise<InfoConfirmationDetails> {
    return {
      type: 'info',
      title: 'Enter Worktree',
      prompt: `${this.getDescription()}, on a branch of its own below .tarn/worktrees. Your own files stay as they are.`,
      onConfirm: async () => {},
    };
  }

  async execute(): Promise<ToolResult> {
    const { name, pull_request: pullRequest } = this.params;
    // Every session knows the tool, and few call it.
    const { enterUserWorktree } = await import('../../git/worktrees/userWorktrees.ts');
    const entered = await enterUserWorktree(this.config, pullRequest ?? name ?? '');
    const { slug, worktreePath, worktreeBranch } = entered.worktree;
    const text = `${entered.wasReattached ? 'Back in' : 'Now in'} the worktree "${slug}", on the branch ${worktreeBranch}.`;
    return {
      llmContent: `${text} The working folder is ${worktreePath}: use paths there, and none in the folder before. What was not committed there is not here. Read files again before you change them.`,
      returnDisplay: text,
    };
  }
}
