/** How a user changes what a file tool proposes, before it is written. */
import type { ModifyContext } from '../../ide/modifyWithEditor.ts';
import { findMatchedSlices } from './editMatching.ts';
import type { FileChangeInvocation } from './fileChangeInvocation.ts';

export function createModifyContext<Params extends object>(
  signal: AbortSignal,
  createCall: (params: Params) => FileChangeInvocation<Params>,
  createUpdatedParams: ModifyContext<Params>['createUpdatedParams'],
): ModifyContext<Params> {
  const propose = (params: Params) => createCall(params).propose(signal);
  return {
    getFilePath: params => createCall(params).filePath,
    getCurrentContent: async params => (await propose(params)).currentContent ?? '',
    getProposedContent: async params => (await propose(params)).newContent,
    createUpdatedParams,
  };
}

/**
 * The lines in which the texts differ, with as many around them as the place needs to be the only one
 * of its kind. The whole text would not be found any more once another call has changed the file.
 */
export function findChangedPart(before: string, after: string): { before: string; after: string } {
  const old = splitLines(before);
  const edited = splitLines(after);
  const most = Math.min(old.length, edited.length);
  let head = 0;
  while (head < most && old[head] === edited[head]) head++;
  let tail = 0;
  while (tail < most - head && old.at(-1 - tail) === edited.at(-1 - tail)) tail++;

  for (let around = 0; ; around = around * 2 + 1) {
    const start = Math.max(0, head - around);
    const end = Math.max(0, tail - around);
    const cut = (lines: string[]) => lines.slice(start, lines.length - end).join('');
    const part = { before: cut(old), after: cut(edited) };
    if (start === 0 && end === 0) return part;
    if (part.before !== '' && findMatchedSlices(before, part.before).length === 1) return part;
  }
}

function splitLines(text: string): string[] {
  return text.split(/(?<=\n)/);
}
