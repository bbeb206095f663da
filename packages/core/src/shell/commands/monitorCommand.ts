import { takeOffFence } from './commandFence.ts';
import { findInnerCommand, unwrapWholeCommand } from './commandWrappers.ts';
import { scanShellTokens } from './shellTokens.ts';

export interface NormalizedMonitorCommand {
  /** The inner command, without an `&` that would end the shell at once. */
  analysisCommand: string;
  /** What safety checks classify. */
  safetyCommand: string;
  /** What is started and shown. */
  spawnCommand: string;
  strippedTrailingAmp: boolean;
}

export function normalizeMonitorCommand(given: string): NormalizedMonitorCommand {
  const command = takeOffFence(given);
  const wrapped = findInnerCommand(command.trim());
  const extra = stripTrailingAmp(wrapped?.extra ?? '');
  // In `bash -c 'serve &' && curl …` the second command counts on the first being out of the way.
  const isFollowed = scanShellTokens(extra.text)?.some(({ kind }) => kind === 'control');
  const whole = wrapped?.inner ?? command;
  const inner = isFollowed ? { text: whole.trim(), stripped: false } : stripTrailingAmp(whole);
  if (!wrapped) {
    return {
      analysisCommand: inner.text,
      safetyCommand: inner.text,
      spawnCommand: inner.text,
      strippedTrailingAmp: inner.stripped,
    };
  }
  const quoted = wrapped.quote + inner.text + wrapped.quote;
  const spawnCommand = joinWords([...wrapped.wrapper, quoted, extra.text]);
  return {
    analysisCommand: inner.text,
    // Put together with what stands around it, a comment or a half command in there would hide it.
    safetyCommand: unwrapWholeCommand(spawnCommand),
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
