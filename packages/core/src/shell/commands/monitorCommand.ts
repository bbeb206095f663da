import { isEnvAssignmentToken } from './commandSplitting.ts';
import { findInnerCommand, unwrapWholeCommand } from './commandWrappers.ts';

export interface NormalizedMonitorCommand {
  /** The inner command, without an `&` that would end the shell at once. */
  analysisCommand: string;
  /** What safety checks classify. */
  safetyCommand: string;
  /** What is started and shown. */
  spawnCommand: string;
  strippedTrailingAmp: boolean;
}

export function normalizeMonitorCommand(command: string): NormalizedMonitorCommand {
  const wrapped = findInnerCommand(command.trim());
  const inner = stripTrailingAmp(wrapped?.inner ?? command);
  if (!wrapped) {
    return {
      analysisCommand: inner.text,
      safetyCommand: inner.text,
      spawnCommand: inner.text,
      strippedTrailingAmp: inner.stripped,
    };
  }
  const extra = stripTrailingAmp(wrapped.extra);
  const assignments = wrapped.wrapper.filter(isEnvAssignmentToken);
  const quoted = wrapped.quote + inner.text + wrapped.quote;
  const spawnCommand = joinWords([...wrapped.wrapper, quoted, extra.text]);
  // A flag of the wrapper may run a file first, and quoting may hide a substitution.
  const bareWrapper = joinWords([...wrapped.wrapper.slice(assignments.length), quoted]);
  const certain = unwrapWholeCommand(bareWrapper);
  return {
    analysisCommand: inner.text,
    safetyCommand:
      certain === bareWrapper ? spawnCommand : joinWords([...assignments, certain, extra.text]),
    spawnCommand,
    strippedTrailingAmp: inner.stripped || extra.stripped,
  };
}

/** `&&` and an escaped `\&` are something else. */
function stripTrailingAmp(command: string): { text: string; stripped: boolean } {
  const text = command.trim();
  const stripped = /(?<![&\\|>])&$/.test(text);
  return { text: stripped ? text.slice(0, -1).trimEnd() : text, stripped };
}

function joinWords(words: string[]): string {
  return words.filter(Boolean).join(' ').trim();
}
