import { readGitCall } from '../shell/lines/gitOptions.ts';
import { readStartedPrograms } from '../shell/lines/startedPrograms.ts';
import type { ShellCommand } from './shellLine.ts';
import { extractShellOperationsAcrossCommand } from './shellOperations/extract.ts';

/**
 * Whether a line has git put files into a folder, and then shows or writes one. It is judged before any of that is
 * there: after `git switch topic`, `notes.md` may be a link to a key, and `copy/secrets` is what a rule closes.
 */
export function usesCheckedOutFiles(commands: readonly ShellCommand[], cwd: string): boolean {
  const first = commands.findIndex(({ text }) => checksOut(text, cwd));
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

function checksOut(command: string, cwd: string): boolean {
  return readStartedPrograms(command, cwd).some(({ name, words }) => {
    const args = words.slice(1);
    return name === 'git' && CHECKS_OUT.test(args.slice(readGitCall(args).subcommand).join(' '));
  });
}

const CHECKS_OUT =
  /^(?:am|apply|checkout|cherry-pick|clone|merge|pull|rebase|reset|restore|revert|stash(?! (?:list|show))|submodule (?:add|update)|switch|worktree add)(?= |$)/;
