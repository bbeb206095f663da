/**
 * Replacing the files of an extension takes several steps. What is under way is written down before
 * each, so that whoever finds a change that was cut off can take it back, or bring it to its end.
 */
import { randomUUID } from 'node:crypto';
import { open, readdir, readFile, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { atomicWriteFile, renameWithRetry } from '../../utils/files/atomicWrite.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { findOwner, getProcessPlaceKey } from '../../utils/process/processOwner.ts';
import { ExtensionStoreCorruptError, UnsafeRecoveredJournalError } from './storeErrors.ts';
import type { StorePaths } from './storePaths.ts';
import { isStoreState, type StoreState } from './storeState.ts';

export type StoreOperation = 'install' | 'update' | 'uninstall';

export interface TransactionJournal {
  version: 1;
  transactionId: string;
  operation: StoreOperation;
  phase: 'prepared' | 'artifact_swapped' | 'state_committed';
  previousGeneration: number;
  targetGeneration: number;
  targetSnapshot: StoreState;
  destinationDirectory: string;
  backupDirectory: string;
  /** The new files; absent when the extension goes. */
  stagingDirectory?: string;
}

/** The journal is on the disk before anything else happens. */
export async function writeJournal(paths: StorePaths, journal: TransactionJournal): Promise<void> {
  // What the phase speaks of must not come after it, should the power fail.
  for (const folder of [paths.extensionsDir, paths.staging, paths.rollback]) await flush(folder);
  await atomicWriteFile(getJournalPath(paths, journal), JSON.stringify(journal), {
    mode: 0o600,
    noFollow: true,
    flush: true,
  });
  await flush(paths.transactions);
}

/** Takes the old files away and puts the new ones in their place. */
export async function swapArtifact(journal: TransactionJournal): Promise<void> {
  const { destinationDirectory, backupDirectory, stagingDirectory } = journal;
  if (await exists(destinationDirectory)) await move(destinationDirectory, backupDirectory);
  if (stagingDirectory) await move(stagingDirectory, destinationDirectory);
}

/** Ends a change, whatever step it has reached. Gives whether it counts. */
export async function settleTransaction(
  paths: StorePaths,
  journal: TransactionJournal,
  generation: number,
): Promise<boolean> {
  const { operation, destinationDirectory, backupDirectory, stagingDirectory } = journal;
  const isCommitted = journal.phase === 'state_committed' || journal.targetGeneration <= generation;
  if (isCommitted) {
    for (const folder of [backupDirectory, stagingDirectory]) {
      // Files that a program still uses on Windows go with the next change.
      if (folder) await rm(folder, RECURSIVE).catch(error => log.warn(`${folder} stays:`, error));
    }
  } else {
    const hasBackup = await exists(backupDirectory);
    const isInPlace =
      operation === 'install' && stagingDirectory && !(await exists(stagingDirectory));
    if (hasBackup || isInPlace) await rm(destinationDirectory, RECURSIVE);
    if (hasBackup) await move(backupDirectory, destinationDirectory);
    if (stagingDirectory) await rm(stagingDirectory, RECURSIVE);
  }
  await rm(getJournalPath(paths, journal), { force: true });
  return isCommitted;
}

/** Settles whatever others have left behind. Only for the holder of the lock. */
export async function recoverTransactions(paths: StorePaths, generation: number): Promise<void> {
  for (const name of await list(paths.transactions)) {
    const path = join(paths.transactions, name);
    if (!name.endsWith('.json')) {
      // A write that was cut off.
      if (name.endsWith('.tmp')) await rm(path, { force: true });
      continue;
    }
    const journal = await readJournal(paths, path);
    if (journal) await settleTransaction(paths, journal, generation);
  }
  for (const name of await list(paths.rollback)) await rm(join(paths.rollback, name), RECURSIVE);
  for (const name of await listAbandoned(paths)) await rm(join(paths.staging, name), RECURSIVE);
}

/** Whether a change was cut off, or goes on at this moment. */
export async function hasUnsettledWork(paths: StorePaths): Promise<boolean> {
  const open = (await list(paths.transactions)).filter(name => !name.includes('.corrupt-'));
  return open.length > 0 || (await listAbandoned(paths)).length > 0;
}

/** The name for a folder in `staging`, which says who is at work there. */
export function createTransactionId(): string {
  return `${process.pid}-${getProcessPlaceKey()}-${randomUUID()}`;
}

/** What processes that have ended were preparing. */
async function listAbandoned({ staging }: StorePaths): Promise<string[]> {
  const names = await list(staging);
  const isAbandoned = await Promise.all(
    names.map(async name => {
      const [, pid, place] = /^(\d+)-(\w+)-/.exec(name) ?? [];
      const owner = findOwner({ pid: Number(pid), place: place ?? '' });
      if (owner !== 'elsewhere') return owner === 'gone';
      const status = await stat(join(staging, name)).catch(() => undefined);
      return status !== undefined && Date.now() - status.mtimeMs > FOREIGN_STAGING_MS;
    }),
  );
  return names.filter((_name, index) => isAbandoned[index]);
}

const FOREIGN_STAGING_MS = 24 * 60 * 60_000;

/** A journal that can't be understood is kept for people, and holds up nothing. */
async function readJournal(
  paths: StorePaths,
  path: string,
): Promise<TransactionJournal | undefined> {
  try {
    const journal: unknown = JSON.parse(await readFile(path, 'utf8'));
    assertJournal(journal);
    assertOwnPaths(paths, journal, path);
    return journal;
  } catch (error) {
    const aside = `${path}.corrupt-${randomUUID()}`;
    await rename(path, aside).catch(cause => {
      throw new ExtensionStoreCorruptError(
        `Extension transaction journal is corrupt and could not be quarantined at ${path}.`,
        { cause: new AggregateError([error, cause]) },
      );
    });
    log.warn(`Quarantined corrupt extension transaction journal at ${aside}:`, error);
    return undefined;
  }
}

function assertJournal(value: unknown): asserts value is TransactionJournal {
  const journal = isRecord(value) ? value : {};
  const { transactionId, previousGeneration, targetGeneration, targetSnapshot } = journal;
  const isValid =
    journal['version'] === 1 &&
    typeof transactionId === 'string' &&
    /^[A-Za-z0-9-]{1,128}$/.test(transactionId) &&
    ['install', 'update', 'uninstall'].includes(String(journal['operation'])) &&
    ['prepared', 'artifact_swapped', 'state_committed'].includes(String(journal['phase'])) &&
    Number.isSafeInteger(previousGeneration) &&
    targetGeneration === Number(previousGeneration) + 1 &&
    isStoreState(targetSnapshot) &&
    typeof journal['destinationDirectory'] === 'string' &&
    typeof journal['backupDirectory'] === 'string' &&
    ['string', 'undefined'].includes(typeof journal['stagingDirectory']);
  if (!isValid) throw new ExtensionStoreCorruptError('invalid transaction journal schema');
  if (targetSnapshot.generation !== targetGeneration) {
    throw new ExtensionStoreCorruptError('transaction target generation does not match');
  }
}

/** Whoever could write a journal could have any folder deleted. */
function assertOwnPaths(paths: StorePaths, journal: TransactionJournal, path: string): void {
  const { transactionId, backupDirectory } = journal;
  try {
    if (basename(path) !== `${transactionId}.json`) throw new Error('It has another name.');
    if (!isChild(paths.rollback, backupDirectory)) throw new Error('The backup lies elsewhere.');
    assertArtifactPaths(paths, journal);
  } catch (cause) {
    throw new UnsafeRecoveredJournalError(
      `Extension transaction ${transactionId} contains unsafe paths.`,
      { cause },
    );
  }
}

/** Before a change touches the disk. */
export function assertArtifactPaths(
  paths: StorePaths,
  {
    operation,
    destinationDirectory,
    stagingDirectory,
  }: Pick<TransactionJournal, 'operation' | 'destinationDirectory' | 'stagingDirectory'>,
): void {
  if (!isChild(paths.extensionsDir, destinationDirectory)) {
    throw new Error('Extension destination must be a direct child.');
  }
  if (operation === 'uninstall') {
    if (stagingDirectory) throw new Error('Uninstall does not accept a staging directory.');
    return;
  }
  if (!stagingDirectory) throw new Error(`${operation} requires a staging directory.`);
  if (!isChild(paths.staging, stagingDirectory)) {
    throw new Error('Extension staging directory is outside the store.');
  }
}

function isChild(folder: string, path: string): boolean {
  return resolve(path) !== folder && dirname(resolve(path)) === folder;
}

function getJournalPath({ transactions }: StorePaths, { transactionId }: TransactionJournal) {
  return join(transactions, `${transactionId}.json`);
}

function move(from: string, to: string): Promise<void> {
  return renameWithRetry(from, to, 3, 50);
}

const RECURSIVE = { recursive: true, force: true, maxRetries: 3 } as const;

async function exists(path: string): Promise<boolean> {
  return (await stat(path).catch(() => undefined)) !== undefined;
}

async function list(folder: string): Promise<string[]> {
  try {
    return await readdir(folder);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return [];
    throw error;
  }
}

/** Names in a folder are on the disk only once the folder is. Windows has no such call. */
async function flush(folder: string): Promise<void> {
  const handle = await open(folder, 'r').catch(() => undefined);
  await handle?.sync().catch(() => {});
  await handle?.close();
}

const log = createDebugLogger('EXTENSIONS');
