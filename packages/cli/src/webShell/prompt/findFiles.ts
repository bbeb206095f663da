import type { DaemonLink } from '../app/daemonLink.ts';
import { type Completion, MAX_SHOWN } from './completions.ts';

/** Files of the project whose path contains the word. */
export async function findFiles(link: DaemonLink, word: string): Promise<Completion[]> {
  if (!link.has('workspace_files')) return [];
  // Signs that mean something in a pattern stand for any one.
  const wanted = word.replace(/[*?[\]{}()!\\]/g, '?');
  const { matches, paths = matches } = await link.client.glob(`**/*${wanted}*`);
  if (!Array.isArray(paths)) return [];
  return paths
    .filter(path => typeof path === 'string')
    .slice(0, MAX_SHOWN)
    .map(path => ({ value: `@${path.replaceAll(' ', '\\ ')}` }));
}
