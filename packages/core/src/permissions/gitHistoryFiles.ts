/**
 * All files that the history of a repository has ever had. To find them takes seconds where there are many
 * commits, so they are kept, and later only new commits are looked at.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { runStrictGit } from '../git/strictGit.ts';
import { createDebugLogger } from '../log/debugLogger.ts';

interface History {
  /** The commits from which all others can be reached. */
  tips: ReadonlySet<string>;
  /** Nothing where they are too many to find. */
  names: ReadonlySet<string> | undefined;
}

/** As seen from the top. Nothing when they are not known yet: then the search goes on, for the next time. */
export async function listHistoryFiles(folder: string): Promise<readonly string[] | undefined> {
  const history = (histories.get(folder) ?? Promise.resolve(EMPTY)).then(known =>
    followHistory(folder, known),
  );
  histories.set(folder, history);
  const found = await Promise.race([history, sleep(PATIENCE_MS, undefined, { ref: false })]);
  return found?.names && [...found.names];
}

const EMPTY: History = { tips: new Set(), names: new Set() };
const histories = new Map<string, Promise<History>>();
const PATIENCE_MS = 1_000;

async function followHistory(folder: string, known: History): Promise<History> {
  if (!known.names) return known;
  try {
    const listed = await runStrictGit(folder, ['rev-list', '--no-walk', '--all', '--reflog']);
    const tips = listed.split('\n').filter(Boolean);
    const added = tips.filter(tip => !known.tips.has(tip));
    if (added.length === 0) return known;
    // A command line has room for so many.
    const isShort = known.tips.size + added.length < MAX_NAMED_TIPS;
    const commits = isShort ? [...added, '--not', ...known.tips] : ['--all', '--reflog'];
    const query = ['-c', 'log.showRoot=true', 'log', ...commits, ...ONLY_NAMES, '--'];
    const names = (await runStrictGit(folder, query, LIMITS)).split('\0').filter(Boolean);
    return { tips: new Set(tips), names: new Set([...known.names, ...names]) };
  } catch (error) {
    log.debug(`The history of ${folder} could not be read:`, error);
    // Commits that were known may have been deleted.
    return known === EMPTY ? { ...EMPTY, names: undefined } : followHistory(folder, EMPTY);
  }
}

const MAX_NAMED_TIPS = 500;
const ONLY_NAMES = ['-m', '--format=', '--name-only', '-z', '--no-renames', '--no-relative'];
const LIMITS = { timeoutMs: 60_000, maxOutputBytes: 64 * 1024 * 1024 };

const log = createDebugLogger('PERMISSIONS');
