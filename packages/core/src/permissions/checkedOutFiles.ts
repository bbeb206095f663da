import type { ShellCommand } from './shellLine.ts';
import { extractShellOperationsAcrossCommand } from './shellOperations/extract.ts';

/**
 * Whether a line has git put files into a folder, and then shows or writes one. It is judged before any of that is
 * there: after `git switch topic`, `notes.md` may be a link to a key, and `copy/secrets` is what a rule closes.
 */
export function usesCheckedOutFiles(commands: readonly ShellCommand[], cwd: string): boolean {
  const first = commands.findIndex(({ text }) => CHECKS_OUT.test(text));
  if (first < 0) return false;
  return commands.slice(first + 1).some(({ text, fullText }) => {
    // What git itself reads and writes there, it knows by its own names.
    const isOfGit = /^git /.test(text);
    return extractShellOperationsAcrossCommand(fullText, cwd).some(
      ({ virtualTool, filePath = '/dev/', showsContent }) =>
        !filePath.startsWith('/dev/') &&
        (showsContent
          ? !isOfGit
          : virtualTool === 'write_file' || (!isOfGit && virtualTool === 'edit')),
    );
  });
}

const CHECKS_OUT =
  /^git (?:-C \S+ )?(?:am|apply|checkout|cherry-pick|clone|merge|pull|rebase|reset|restore|revert|stash(?! (?:list|show))|submodule (?:add|update)|switch|worktree add)(?= |$)/;
