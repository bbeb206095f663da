import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { PermissionBlock } from '../../daemonClient/transcript/transcriptState.ts';

export interface FileChange {
  path: string;
  oldText: string;
  newText: string;
  isNew: boolean;
}

/** The files that a call would change, as they are and as they would be. */
export function readChanges({ toolCall }: PermissionBlock): FileChange[] {
  const content = readMember(toolCall, 'content');
  return (Array.isArray(content) ? content : [])
    .filter(part => readText(part, 'type') === 'diff')
    .map(part => ({
      path: readText(part, 'path') ?? '',
      oldText: readText(part, 'oldText') ?? '',
      newText: readText(part, 'newText') ?? '',
      isNew: readText(part, 'oldText') === undefined,
    }));
}
