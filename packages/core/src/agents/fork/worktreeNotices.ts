/** What an agent has to know of the folder in which it works. */

/** For one that may know the conversation, whose paths lead into another folder. */
export function buildWorktreeNotice(parentCwd: string, worktreeCwd: string): string {
  return `You are operating in an isolated git worktree at ${worktreeCwd}. The parent agent is in ${parentCwd}. Same repository, same relative file layout, separate working copy. All your file edits, writes, and shell commands MUST target paths under ${worktreeCwd}. When the inherited context references a path under ${parentCwd}, translate it to the corresponding path under ${worktreeCwd} before acting on it. Re-read any file you intend to edit (the parent may have modified it after the snapshot in your context). Your changes stay in this worktree and do not affect the parent's working tree.`;
}

/** For one that was sent to a worktree that is there already. */
export function buildPinnedWorktreeNotice(worktreeCwd: string): string {
  return `Your working directory is ${worktreeCwd}, a git worktree checked out to the code you have been asked to work on. Relative paths, shell commands, and searches already resolve there — do not \`cd\` elsewhere and do not prefix paths with the parent's directory. Do not operate on the parent's checkout.`;
}
