/*
 * Creates or re-enters a git worktree and moves the session there, after asking the user. The name
 * or the pull request goes to enterUserWorktree as one string, and the worktree that comes back
 * supplies the texts for the model and the display. The question and the short description share
 * one helper, so they name the place alike.
 */
import { defineTool } from '../base/defineTool.ts';
import { ToolNames } from '../base/toolNames.ts';
import { Kind } from '../base/toolTypes.ts';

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

export const EnterWorktreeTool = defineTool<EnterWorktreeParams>({
  name: ToolNames.ENTER_WORKTREE,
  description: DESCRIPTION,
  kind: Kind.Other,
  schema: SCHEMA,
  validate(params) {
    // Refused only when both are filled in. Leaving out both is allowed, since a name is made up
    // in that case.
    return params.name && params.pull_request ? 'Give either name or pull_request.' : null;
  },
  describe: describePlace,
  permission: 'ask',
  async confirm(params) {
    return {
      type: 'info',
      title: 'Enter Worktree',
      prompt: `${describePlace(params)}, on a branch of its own below .tarn/worktrees. Your own files stay as they are.`,
      onConfirm: async () => {},
    };
  },
  async run({ name, pull_request: pullRequest }, config) {
    // Every session knows the tool, and few call it.
    const { enterUserWorktree } = await import('../../git/worktrees/userWorktrees.ts');
    // The two params share one argument, and the pull request comes first; validate has already
    // ruled out that a name is lost by this.
    const entered = await enterUserWorktree(config, pullRequest ?? name ?? '');
    const { slug, worktreePath, worktreeBranch } = entered.worktree;
    // Entering an existing worktree again is told apart from a new one, as earlier work may be
    // waiting there.
    const text = `${entered.wasReattached ? 'Back in' : 'Now in'} the worktree "${slug}", on the branch ${worktreeBranch}.`;
    return {
      llmContent: `${text} The working folder is ${worktreePath}: use paths there, and none in the folder before. What was not committed there is not here. Read files again before you change them.`,
      returnDisplay: text,
    };
  },
});

function describePlace({ name, pull_request: pullRequest }: EnterWorktreeParams): string {
  return pullRequest ? `Work on pull request ${pullRequest}` : `Work in worktree ${name ?? ''}`;
}
