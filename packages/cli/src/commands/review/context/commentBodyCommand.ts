import type { CommentKind } from '../platforms/platform.ts';
import type { PlatformPlace } from '../platforms/pullRequestPlace.ts';

/** The command line by which the model reads one remark in full. */
export function commentBodyCommand(
  id: number,
  kind: CommentKind,
  { number, ownerRepo, host, isDova }: PlatformPlace & { isDova: boolean },
): string {
  return [
    `"\${TARN_CODE_CLI:-tarn}" review comment-body ${id} --kind ${kind}`,
    ...(kind === 'review' || isDova ? [`--pr ${number}`] : []),
    `--repo ${ownerRepo}`,
    ...(host ? [`--host ${host}`] : []),
  ].join(' ');
}
