/** The pull requests of a session, in a small file beside its transcript. Several processes write it. */

import { access, mkdir, realpath, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { atomicWriteJSON } from '../../utils/files/atomicWrite.ts';
import { withFileLock } from '../../utils/files/fileLock.ts';
import { readRegularText } from '../../utils/files/regularFile.ts';
import { readMember } from '../../utils/json/members.ts';
import { parseJson } from '../../utils/json/parseJson.ts';
import { realpathNearestExisting } from '../../utils/paths/symlinks.ts';
import { compareNames } from '../../utils/text/compareNames.ts';
import {
  canonicalSessionPrUrl,
  isValidSessionPr,
  SESSION_PR_LIST_LIMIT,
  type SessionPr,
  type SessionPrIssue,
  type SessionPrSource,
  type SessionPrState,
} from './pullRequestKeys.ts';

/**
 * Keeps the pull requests of a session as a JSON list, bounded in length and with one entry per
 * number. A change waits in a queue for its path within this process, then takes a file lock
 * against other processes, and reads the list again inside that lock, so it builds on what the
 * last writer left. The result replaces the file in one step, which lets readers go without a
 * lock. Two entries with one number share their fields when their canonical URLs agree as well;
 * otherwise they belong to different repositories.
 */
export interface SidecarWriteOptions {
  /** Asked right before the file is replaced. Throws to keep the old one. */
  assertCanCommit?: () => void | Promise<void>;
}

/** Null when there is no file, and for a damaged one. */
export async function readSessionPrs(
  filePath: string,
  { signal }: { signal?: AbortSignal } = {},
): Promise<SessionPr[] | null> {
  signal?.throwIfAborted();
  let text: string;
  try {
    text = readRegularText(filePath);
  } catch (error) {
    // An abort during the read wins over the read error, so the caller sees the cancellation.
    signal?.throwIfAborted();
    if (hasErrorCode(error, 'ENOENT')) return null;
    throw error;
  }
  const prs = readMember(parseJson(text), 'prs');
  signal?.throwIfAborted();
  // One invalid entry makes the whole list null, which is why writers check an entry before they
  // store it.
  return Array.isArray(prs) && prs.every(isValidSessionPr) ? prs : null;
}

/** Of two entries with one number the newer one stays, with the better reason of the two. */
export function mergeSessionPrLists(
  base: readonly SessionPr[],
  incoming: readonly SessionPr[],
): SessionPr[] {
  const merged = new Map<number, SessionPr>();
  for (const entry of [...base, ...incoming]) {
    const known = merged.get(entry.number);
    merged.set(entry.number, known ? mergeTwo(known, entry) : entry);
  }
  const sorted = [...merged.values()].sort((a, b) => compareNames(a.createdAt, b.createdAt));
  return capSessionPrListByAuthority(sorted);
}

/**
 * On equal times the later argument wins. With one URL, a `create` entry from Monday and a
 * `review` entry from Tuesday give Tuesday's entry with `create`. With different URLs the newer
 * one stays as it is.
 */
function mergeTwo(known: SessionPr, later: SessionPr): SessionPr {
  const [newer, older] = known.createdAt > later.createdAt ? [known, later] : [later, known];
  const keepsReason = isSame(newer, older) && rankOf(older.source) > rankOf(newer.source);
  return keepsReason && older.source ? { ...newer, source: older.source } : newer;
}

/** What the session has least to do with goes first, and of that the oldest. */
export function capSessionPrListByAuthority(list: readonly SessionPr[]): SessionPr[] {
  const excess = Math.max(0, list.length - SESSION_PR_LIST_LIMIT);
  // The sort is stable, so among equal ranks the entry nearer the front goes first. With one entry
  // too many, ranks 3, 1, 0, 1 lose the third. The set holds the objects themselves, and the
  // filter keeps the order of the list.
  const evicted = new Set(
    list.toSorted((a, b) => rankOf(a.source) - rankOf(b.source)).slice(0, excess),
  );
  return list.filter(entry => !evicted.has(entry));
}

function rankOf(source: SessionPrSource | undefined): number {
  return source === undefined ? 0 : RANKS[source];
}

const RANKS: Readonly<Record<SessionPrSource, number>> = { create: 3, worktree: 2, review: 1 };

/** Runs while no other process changes the file, by whichever path it may know the folder. */
export async function withSidecarLock<Result>(
  filePath: string,
  run: () => Promise<Result>,
): Promise<Result> {
  await mkdir(dirname(filePath), { recursive: true });
  // Two paths that reach the folder through different links must end at one lock. The folder has
  // to exist before it can be resolved, hence the `mkdir` first.
  const folder = await realpath(dirname(filePath));
  return withFileLock(join(folder, basename(filePath)), run);
}

/** Runs after all earlier changes of the same file. */
export function enqueuePrMutation<Result>(
  filePath: string,
  run: () => Promise<Result>,
): Promise<Result> {
  const before = queues.get(filePath) ?? Promise.resolve();
  const task = before.then(() => withSidecarLock(filePath, run));
  // Turns failure into success for the queue, so a failed change does not block the next one. The
  // caller still gets the rejection from `task`.
  const settled = task.then(
    () => {},
    () => {},
  );
  queues.set(filePath, settled);
  void settled.then(() => {
    // A later change may have put its own promise here. Deleting that one would let the next
    // caller start without waiting for it.
    if (queues.get(filePath) === settled) queues.delete(filePath);
  });
  return task;
}

const queues = new Map<string, Promise<void>>();

/** Gives the list as it stands then. */
export function upsertSessionPr(
  filePath: string,
  pullRequest: Pick<SessionPr, 'number' | 'url' | 'state' | 'source'>,
): Promise<SessionPr[]> {
  return enqueuePrMutation(filePath, async () => {
    const list = (await readSessionPrs(filePath)) ?? [];
    // The same number under another URL is not known: it hands on no source, state or issues, yet
    // it is still replaced below.
    const known = list.find(
      entry => entry.number === pullRequest.number && isSame(entry, pullRequest),
    );
    // An equal rank takes the new source. A known `create` survives a new `review` or a missing
    // source.
    const isBetter =
      pullRequest.source !== undefined && rankOf(pullRequest.source) >= rankOf(known?.source);
    const source = !known || isBetter ? pullRequest.source : known.source;
    const state = pullRequest.state ?? known?.state;
    // The time is renewed with each call, so the entry moves to the end and counts as the newest.
    const entry: SessionPr = {
      number: pullRequest.number,
      url: pullRequest.url,
      createdAt: new Date().toISOString(),
      ...(state && { state }),
      ...(source && { source }),
      ...(known?.issues && { issues: known.issues }),
    };
    if (!isValidSessionPr(entry)) return list;
    const others = list.filter(({ number }) => number !== entry.number);
    const next = capSessionPrListByAuthority([...others, entry]);
    await write(filePath, next);
    return next;
  });
}

export type FetchedPrStates = ReadonlyMap<
  number,
  { url: string; state?: SessionPrState; issues?: SessionPrIssue[] }
>;

/** Gives how many entries have changed. */
export function updateSessionPrStates(
  filePath: string,
  states: FetchedPrStates,
  options?: SidecarWriteOptions,
): Promise<number> {
  return enqueuePrMutation(filePath, async () => {
    const list = await readSessionPrs(filePath);
    let count = 0;
    const next = list?.map(entry => {
      const fetched = states.get(entry.number);
      if (!fetched || !isSame(fetched, entry)) return entry;
      // What the fetch leaves out keeps its old value, while an empty list of issues does replace
      // the old one.
      const { state = entry.state, issues = entry.issues } = fetched;
      if (state === entry.state && isDeepStrictEqual(issues, entry.issues)) return entry;
      count++;
      return { ...entry, ...(state && { state }), ...(issues && { issues }) };
    });
    if (next && count > 0) await write(filePath, next, options);
    return count;
  });
}

/** For a session whose files move. The guard throws to stop the move. */
export async function moveSessionPrSidecar(
  sourcePath: string,
  destinationPath: string,
  assertCanMutate?: () => void,
): Promise<void> {
  if (!(await exists(sourcePath))) return;
  // One file under two names would wait for itself, or be deleted as the copy of itself.
  if (getRealFile(sourcePath) === getRealFile(destinationPath)) return;
  // Two moves in opposite directions take their locks in the same order. Otherwise each could hold
  // one and wait for the other.
  const [first = '', second = ''] = [sourcePath, destinationPath].sort(compareNames);
  await enqueuePrMutation(first, () =>
    withSidecarLock(second, async () => {
      // Another process may have moved the file while this one waited for the locks.
      if (!(await exists(sourcePath))) return;
      await mkdir(dirname(destinationPath), { recursive: true });
      if (!(await exists(destinationPath))) {
        assertCanMutate?.();
        if (await isRenamed(sourcePath, destinationPath)) return;
      }
      // The source goes second in the merge, so its entry wins when the times are equal.
      const [base, incoming] = await Promise.all([
        readSessionPrs(destinationPath),
        readSessionPrs(sourcePath),
      ]);
      const merged = mergeSessionPrLists(base ?? [], incoming ?? []);
      if (merged.length > 0) {
        const guard = assertCanMutate && { assertCanCommit: assertCanMutate };
        await write(destinationPath, merged, guard);
      }
      // Asked again, since reading and writing took time. When it throws here, both files remain,
      // and a repeated move merges the same entries once more.
      assertCanMutate?.();
      await rm(sourcePath);
    }),
  );
}

/** On another file system the list has to be written anew. */
async function isRenamed(from: string, to: string): Promise<boolean> {
  try {
    await rename(from, to);
    return true;
  } catch (error) {
    if (hasErrorCode(error, 'EXDEV')) return false;
    throw error;
  }
}

async function write(
  filePath: string,
  prs: readonly SessionPr[],
  options: SidecarWriteOptions = {},
): Promise<void> {
  await atomicWriteJSON(filePath, { prs }, { mode: 0o600, ...options });
}

function isSame(one: { url: string }, other: { url: string }): boolean {
  return canonicalSessionPrUrl(one.url) === canonicalSessionPrUrl(other.url);
}

/**
 * The destination folder may not exist yet, so its path is resolved as far as it does.
 */
function getRealFile(path: string): string {
  return join(realpathNearestExisting(dirname(path)), basename(path));
}

async function exists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}
