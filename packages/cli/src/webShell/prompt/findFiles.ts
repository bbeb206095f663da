import { WorkspaceDaemonClient } from '../../daemonClient/workspaceDaemonClient.ts';
import type { DaemonLink } from '../app/daemonLink.ts';
import type { Completion } from './completions.ts';

/** Files of the project whose path contains the word. */
export async function findFiles(
  link: DaemonLink,
  workspaceCwd: string,
  word: string,
): Promise<Completion[]> {
  if (!link.has('workspace_files')) return [];
  // Signs that mean something in a pattern stand for any one.
  const wanted = word.replace(/[*?[\]{}()!\\]/g, '?');
  const workspace = new WorkspaceDaemonClient(link.client, workspaceCwd);
  const { matches, paths = matches } = await workspace.glob(`**/*${wanted}*`);
  if (!Array.isArray(paths)) return [];
  return paths
    .filter(path => typeof path === 'string')
    .slice(0, MAX_SHOWN)
    .map(path => ({ value: `@${path.replaceAll(' ', '\\ ')}` }));
}

const MAX_SHOWN = 50;
