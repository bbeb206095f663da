/** How a user changes what a file tool proposes, before it is written. */
import type { ModifyContext } from '../../ide/modifyWithEditor.ts';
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
