import type { FileCheck, FileReadCache } from '../../files/fileReadCache.ts';
import { readExactStatus } from '../../utils/files/fileStatus.ts';
import { ToolErrorType } from '../base/toolTypes.ts';

/** Overwriting takes the whole file away, so the model must have seen all of it. */
export type PriorReadPurpose = 'editing' | 'overwriting';

export type PriorReadResult =
  | { ok: true }
  /** `reason` is the first sentence of the message. */
  | { ok: false; reason: string; rawMessage: string; type: ToolErrorType };

/**
 * Keeps the agent from changing what it never saw, or what others have changed since. Not
 * asked in sessions that keep no record of reads.
 */
export function checkPriorRead(
  cache: FileReadCache,
  filePath: string,
  purpose: PriorReadPurpose,
  /** Whether the text is the one last seen, from a caller that can compare them. */
  isAsLastSeen?: boolean | undefined,
  /** Where the file lies, if not there. */
  place = filePath,
): PriorReadResult {
  const status = readExactStatus(place);
  if (!status && isAsLastSeen === false) {
    return createPriorReadRefusal(
      `The user's editor holds a text for ${filePath} that was never saved.`,
      'Nothing was written, or it would be lost. Ask the user to save or close it, or write to another file.',
    );
  }
  // A folder, for example, is refused by the tool that wants to change it.
  if (!status?.isFile()) return { ok: true };
  const check = cache.check(status);
  switch (judge(check.state, isAsLastSeen, () => cache.hasSeenPath(filePath))) {
    case 'unverifiable':
      return { ok: true };
    case 'unknown':
      return createPriorReadRefusal(
        `${filePath} has not been read in this session.`,
        'Read the file first, then try again.',
      );
    case 'stale':
      return createPriorReadRefusal(
        `${filePath} has changed since it was read.`,
        'Read it again, then repeat the change on its current text.',
      );
    case 'fresh':
      if (purpose === 'editing') return { ok: true };
      if (cache.isUnseen(status)) {
        return createPriorReadRefusal(
          `${filePath} was read by a call of the same answer, so this text was written without knowing that of the file.`,
          'Look at it first, and repeat the call if all of it is still to be replaced.',
        );
      }
      if ('entry' in check && check.entry.wasReadWhole) return { ok: true };
      return createPriorReadRefusal(
        `Only a part of ${filePath} has been read, and writing would replace all of it.`,
        `Read the rest first (also lines that were cut, each with limit 1), or change the file in place with the edit tool.`,
      );
  }
}

function judge(
  state: FileCheck['state'],
  isAsLastSeen: boolean | undefined,
  hasSeenPath: () => boolean,
): FileCheck['state'] {
  if (state === 'unverifiable') return state;
  if (state === 'unknown') return hasSeenPath() ? 'stale' : state;
  if (isAsLastSeen === undefined) return state;
  return isAsLastSeen ? 'fresh' : 'stale';
}

function createPriorReadRefusal(reason: string, advice: string): PriorReadResult {
  return {
    ok: false,
    reason,
    rawMessage: `${reason} ${advice}`,
    type: ToolErrorType.INVALID_TOOL_PARAMS,
  };
}
