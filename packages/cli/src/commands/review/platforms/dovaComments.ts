/** Posting on a merge request of Dova, where each remark is created by itself. */
import { execDovx } from '@tarn-code/core/git/platforms/dovxRunner';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { assertOwnerRepo } from '../lib/validators.ts';

export interface DovaPostProgress {
  postedInline: readonly unknown[];
  inlineCommentIds: readonly number[];
  summaryPosted: boolean;
  /** Nobody can say whether the last remark has arrived. */
  ambiguous?: boolean;
  headMovedDuringPost?: boolean;
}

/** A part of a review stands on the merge request, and the rest does not. */
export class DovaPartialPostError extends Error {
  override readonly name = 'DovaPartialPostError';
  readonly postedInline: readonly unknown[];
  readonly inlineCommentIds: readonly number[];
  readonly summaryPosted: boolean;
  readonly ambiguous: boolean;
  readonly headMovedDuringPost: boolean;

  constructor(message: string, progress: DovaPostProgress) {
    super(message);
    this.postedInline = progress.postedInline;
    this.inlineCommentIds = progress.inlineCommentIds;
    this.summaryPosted = progress.summaryPosted;
    this.ambiguous = progress.ambiguous ?? false;
    this.headMovedDuringPost = progress.headMovedDuringPost ?? false;
  }
}

/** Once and never again: a remark whose answer was lost may still have arrived. Gives its id. */
export function createMrComment(
  number: number,
  ownerRepo: string,
  message: string,
  position?: { path: string; line: number },
): number | undefined {
  assertOwnerRepo(ownerRepo, 'dova');
  const command = ['repo', 'mr', 'comment', 'create', '--mr', String(number), '--repo', ownerRepo];
  const place = position ? ['--file', position.path, '--line', String(position.line)] : [];
  const output = execDovx([...command, ...place, '--message', message, '--format', 'json'], false);
  return createdCommentId(parseJson(output));
}

export function createdCommentId(output: unknown): number | undefined {
  const places = ['comment', 'note', 'result', 'data'].map(name => readMember(output, name));
  const ids = [output, ...places].map(place => readMember(place, 'id'));
  return ids.find(id => typeof id === 'number');
}

/** Of any output that holds them. Nothing when they can't be read. */
export function extractStatusChecks(
  output: unknown,
): Array<Readonly<Record<string, unknown>>> | undefined {
  if (!isRecord(output)) return undefined;
  const lists = [output, ...Object.values(output).filter(isRecord)].map(place => place['checks']);
  const checks = lists.find(Array.isArray);
  const readable = checks?.filter(isRecord);
  return readable?.length === 0 && checks?.length !== 0 ? undefined : readable;
}
