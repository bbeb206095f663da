import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { SESSION_META_KEYS } from '../../protocol/metaKeys.ts';
import type { SessionEntry } from './sessionEntries.ts';

export interface SessionWorktree {
  slug: string;
  path: string;
  branch: string;
}

/** From what the agent answers when a session begins or comes back. */
export function noteWorktree(entry: SessionEntry, answer: unknown): void {
  const worktree = readMember(readMember(answer, '_meta'), SESSION_META_KEYS.worktree);
  const [slug, path, branch] = ['slug', 'path', 'branch'].map(name => readText(worktree, name));
  if (slug === undefined || path === undefined || branch === undefined) return;
  entry.worktree = { slug, path, branch };
  // Its record outlives the daemon, so clients may count on finding it again.
  entry.worktreeState = 'persisted-v1';
}
