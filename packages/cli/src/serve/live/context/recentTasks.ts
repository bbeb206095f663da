/*
 * Collects the newest sessions of all workspaces into one short list for the start of a call.
 * Titles and folders are reduced to clean single lines on the way.
 */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { SessionListItem } from '@tarn-code/core/sessions/store/sessionList';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { storedSessions } from '../../sessions/storedSessions.ts';
import type { WorkspaceRegistry } from '../../workspaces/workspaceRegistry.ts';

export interface RecentTask {
  title: string;
  cwd: string;
  updatedAt: number;
}

/** What the user has worked on last, in all projects. A call begins without it, too. */
export async function loadRecentThreads(
  registry: Pick<WorkspaceRegistry, 'listAll'>,
): Promise<RecentTask[]> {
  try {
    // One workspace that fails empties the whole list, through the `catch` below.
    const pages = await Promise.all(
      registry
        .listAll()
        .map(runtime => storedSessions(runtime).listSessions({ size: MAX_RECENT_THREADS })),
    );
    // Each workspace is asked for ten, since the newest may all lie in one. Three workspaces give
    // up to 30, of which ten stay.
    return pages
      .flatMap(({ items }) => items.map(toRecentTask))
      .sort((one, other) => other.updatedAt - one.updatedAt)
      .slice(0, MAX_RECENT_THREADS);
  } catch (error) {
    logger.warn('Failed to load Live startup tasks from the session catalog:', error);
    return [];
  }
}

function toRecentTask({ customTitle, prompt, cwd, mtime }: SessionListItem): RecentTask {
  // `||` also passes over empty strings, and the last one catches a title of which sanitizing left
  // nothing.
  const title = sanitizeLine(customTitle || prompt).slice(0, MAX_TITLE_LENGTH) || 'Untitled task';
  return { title, cwd: sanitizeLine(cwd), updatedAt: mtime };
}

const MAX_RECENT_THREADS = 10;
const MAX_TITLE_LENGTH = 200;
const logger = createDebugLogger('LIVE');
