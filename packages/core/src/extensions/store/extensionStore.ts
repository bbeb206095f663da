import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { atomicWriteFile, moveCorruptFileAside } from '../../utils/files/atomicWrite.ts';
import { FileLockError, withFileLock } from '../../utils/files/fileLock.ts';
import { parseJson } from '../../utils/json/parseJson.ts';
import { canonicalizeWorkspacePath } from '../../utils/paths/paths.ts';
import type { ExtensionIdentity } from '../extensionRecord.ts';
import {
  assertArtifactPaths,
  createTransactionId,
  hasUnsettledWork,
  recoverTransactions,
  type StoreOperation,
  settleTransaction,
  swapArtifact,
  type TransactionJournal,
  writeJournal,
} from './journal.ts';
import { hashProjection, isLegacyProjection, type LegacyProjection } from './legacyProjection.ts';
import {
  ExtensionConflictError,
  ExtensionStoreBusyError,
  ExtensionStoreCorruptError,
} from './storeErrors.ts';
import { getStorePaths, prepareStoreFolders, type StorePaths } from './storePaths.ts';
import {
  type Activation,
  buildLegacyProjection,
  clearWorkspaceActivation,
  createPolicy,
  EMPTY_STATE,
  type ExtensionPolicy,
  isStoreState,
  type StoreState,
  takeOverProjection,
  type WorkspaceActivation,
} from './storeState.ts';

export type ScopeActivation = { scope: 'user' } | { scope: 'workspace'; workspacePath: string };

export interface ArtifactChange {
  operation: StoreOperation;
  identity: ExtensionIdentity;
  /** The new files, in a folder of their own in `staging`. */
  stagingDirectory?: string;
  /** The folder of an extension that nothing is written down about; its name when absent. */
  artifactDirectory?: string;
  /** Where a new extension is on. An extension that is known stays as it is. */
  initialActivation?: ScopeActivation;
}

export interface StoreOptions {
  paths?: StorePaths;
  /** What lies in the folder of the extensions, for a store that has lost its own records. */
  listInstalled?: () => Promise<ExtensionIdentity[]>;
}

/** Says which extensions are installed and where each is on. All processes of a user share it. */
export class ExtensionStore {
  readonly paths: StorePaths;
  private readonly listInstalled: () => Promise<ExtensionIdentity[]>;

  constructor({ paths = getStorePaths(), listInstalled = async () => [] }: StoreOptions = {}) {
    this.paths = paths;
    this.listInstalled = listInstalled;
  }

  /** The state as it is now. What another process is about to change is still the old one. */
  async readSnapshot(): Promise<StoreState> {
    const state = (await this.readState(this.paths.statePath)) ?? EMPTY_STATE;
    return this.withForeignRules(state);
  }

  /** Gives what was loaded together with the state that belongs to it. */
  async readConsistent<Value>(
    load: () => Promise<Value>,
  ): Promise<{ value: Value; snapshot: StoreState }> {
    const read = async () => ({ value: await load(), snapshot: await this.readSnapshot() });
    for (let attempt = 0; attempt < READ_ATTEMPTS; attempt++) {
      try {
        if (await hasUnsettledWork(this.paths)) break;
        const before = await this.readSnapshot();
        const result = await read();
        const isUnchanged = before.generation === result.snapshot.generation;
        if (isUnchanged && !(await hasUnsettledWork(this.paths))) return result;
      } catch (error) {
        if (!(error instanceof ExtensionStoreCorruptError)) throw error;
        break;
      }
    }
    return this.withLock(read);
  }

  /** One change at a time, over all processes. Begins by settling what was left unfinished. */
  async withLock<Result>(operation: () => Promise<Result>): Promise<Result> {
    const { storeDir } = this.paths;
    const run = (queues.get(storeDir) ?? Promise.resolve()).then(async () => {
      await prepareStoreFolders(this.paths);
      try {
        return await withFileLock(
          join(storeDir, 'lock'),
          async () => {
            await this.recover();
            return operation();
          },
          LOCK_TIMES,
        );
      } catch (error) {
        if (error instanceof FileLockError) throw new ExtensionStoreBusyError(storeDir, error);
        throw error;
      }
    });
    queues.set(
      storeDir,
      run.catch(() => {}),
    );
    return run;
  }

  /** Changes what is said of some extensions. Gives the new state. */
  async mutate(
    identities: readonly ExtensionIdentity[],
    update: (policy: ExtensionPolicy) => void,
  ): Promise<StoreState> {
    return this.withLock(async () => {
      const before = await this.readSnapshot();
      const state = structuredClone(before);
      for (const identity of identities) {
        const policy = findPolicy(state, identity) ?? {
          ...createPolicy(identity.name),
          ...(!(await isFolder(join(this.paths.extensionsDir, identity.name))) && {
            declarationOnly: true,
          }),
        };
        update(policy);
        state.extensions[identity.id] = policy;
      }
      return this.writeState({ ...state, generation: before.generation + 1 }, before.generation);
    });
  }

  /** Where nothing is said of a single folder. With `user` all such words are taken back. */
  setDefaultActivation(
    identities: readonly ExtensionIdentity[],
    activation: Activation,
  ): Promise<StoreState> {
    return this.mutate(identities, policy => {
      policy.defaultActivation = activation;
      if (activation === 'disabled') return;
      policy.workspaceOverrides = {};
      delete policy.legacyPathRules;
    });
  }

  setWorkspaceActivation(
    identities: readonly ExtensionIdentity[],
    workspacePath: string,
    activation: WorkspaceActivation,
  ): Promise<StoreState> {
    return this.mutate(identities, policy => {
      if (activation === 'inherit') clearWorkspaceActivation(policy, workspacePath);
      else policy.workspaceOverrides[canonicalizeWorkspacePath(workspacePath)] = activation;
    });
  }

  /** Everywhere, or in one folder alone. */
  setActivationScope(identity: ExtensionIdentity, scope: ScopeActivation): Promise<StoreState> {
    return this.mutate([identity], policy => applyScope(policy, scope));
  }

  /** Replaces or removes the files of an extension. Whatever happens, it is done whole or not at all. */
  async commitArtifact(change: ArtifactChange): Promise<StoreState> {
    const { identity, stagingDirectory, initialActivation } = change;
    return this.withLock(async () => {
      const before = await this.readSnapshot();
      const state = structuredClone(before);
      const known = findPolicy(state, identity);
      // Somebody may have installed the same one while this one was being prepared.
      const isThere = known !== undefined && !known.declarationOnly;
      const operation = change.operation === 'install' && isThere ? 'update' : change.operation;
      assertNameIsFree(state, identity);
      const folder = known?.artifactDirectory ?? change.artifactDirectory ?? identity.name;
      const destinationDirectory = join(this.paths.extensionsDir, folder);
      if (operation === 'install' && (await isFolder(destinationDirectory))) {
        throw new ExtensionConflictError(`There is something else in ${destinationDirectory}.`);
      }
      if (operation === 'uninstall') delete state.extensions[identity.id];
      else {
        const policy = known ?? createPolicy(identity.name);
        if (!known && initialActivation) applyScope(policy, initialActivation);
        delete policy.declarationOnly;
        policy.artifactGeneration = (policy.artifactGeneration ?? 0) + 1;
        state.extensions[identity.id] = policy;
      }
      const transactionId = createTransactionId();
      state.generation = before.generation + 1;
      const journal: TransactionJournal = {
        version: 1,
        transactionId,
        operation,
        phase: 'prepared',
        previousGeneration: before.generation,
        targetGeneration: state.generation,
        targetSnapshot: state,
        destinationDirectory,
        backupDirectory: join(this.paths.rollback, transactionId),
        ...(stagingDirectory && { stagingDirectory }),
      };
      assertArtifactPaths(this.paths, journal);
      return this.run(journal);
    });
  }

  private async run(journal: TransactionJournal): Promise<StoreState> {
    const { targetSnapshot, previousGeneration } = journal;
    try {
      await writeJournal(this.paths, journal);
      await swapArtifact(journal);
      await writeJournal(this.paths, { ...journal, phase: 'artifact_swapped' });
      await this.writeState(targetSnapshot, previousGeneration);
      await writeJournal(this.paths, { ...journal, phase: 'state_committed' });
    } catch (error) {
      // The other process has settled this change already.
      if (error instanceof ExtensionStoreBusyError) throw error;
      const { generation } = (await this.readState(this.paths.statePath)) ?? EMPTY_STATE;
      // A full disk may have let the change through, and not the note about it.
      if (await settleTransaction(this.paths, journal, generation)) return targetSnapshot;
      throw error;
    }
    await settleTransaction(this.paths, journal, journal.targetGeneration);
    return targetSnapshot;
  }

  private async recover(): Promise<void> {
    let generation = 0;
    let lost: { previous: StoreState | undefined } | undefined;
    try {
      generation = (await this.readState(this.paths.statePath))?.generation ?? -1;
    } catch (error) {
      if (!(error instanceof ExtensionStoreCorruptError)) throw error;
      log.warn(`${error.message} It is kept as ${moveCorruptFileAside(this.paths.statePath)}.`);
      lost = {
        previous: await this.readState(this.paths.previousStatePath).catch(() => undefined),
      };
      generation = lost.previous?.generation ?? -1;
    }
    await recoverTransactions(this.paths, generation);
    if (!lost) return;
    const restored = lost.previous ?? (await this.rebuild());
    // The lost state had the next number, and some sessions may have seen it.
    await this.writeState({ ...restored, generation: restored.generation + 2 });
  }

  /** Never an empty list beside full folders. */
  private async rebuild(): Promise<StoreState> {
    log.warn('The records of the extensions are lost. They are made anew from what is installed.');
    const found = await this.listInstalled();
    const extensions = Object.fromEntries(found.map(({ id, name }) => [id, createPolicy(name)]));
    const projection = (await this.readProjection().catch(() => undefined)) ?? {};
    return takeOverProjection({ ...EMPTY_STATE, extensions }, projection);
  }

  private async writeState(state: StoreState, expected?: number): Promise<StoreState> {
    const { statePath, previousStatePath, enablementPath, storeDir } = this.paths;
    const current = await this.readState(statePath);
    // Whoever was asleep for long may have lost the lock to another process.
    if (expected !== undefined && (current?.generation ?? 0) !== expected) {
      throw new ExtensionStoreBusyError(storeDir);
    }
    const projection = buildLegacyProjection(state);
    const written = { ...state, legacyProjectionHash: hashProjection(projection) };
    if (current) await writeStateFile(previousStatePath, current);
    await writeStateFile(statePath, written);
    await atomicWriteFile(enablementPath, `${JSON.stringify(projection, null, 2)}\n`, {
      mode: 0o600,
    }).catch(error => log.warn('The rules for older programs are out of date:', error));
    return written;
  }

  /** Nothing when there is no such file. */
  private async readState(path: string): Promise<StoreState | undefined> {
    const text = await readTextIfPresent(path);
    if (text === undefined) return undefined;
    const state = parseJson(text);
    if (isStoreState(state)) return state;
    throw new ExtensionStoreCorruptError(`Extension store state is corrupt at ${path}.`);
  }

  /** Rules that another program wrote after the state count. */
  private async withForeignRules(state: StoreState): Promise<StoreState> {
    const { enablementPath, statePath } = this.paths;
    try {
      const projection = await this.readProjection();
      if (!projection || hashProjection(projection) === state.legacyProjectionHash) return state;
      const ofState = await stat(statePath, { bigint: true }).catch(() => undefined);
      const ofRules = await stat(enablementPath, { bigint: true });
      // Both are written within one tick of some clocks: in doubt our own word counts.
      if (ofState && ofRules.mtimeNs <= ofState.mtimeNs) return state;
      return takeOverProjection(state, projection);
    } catch (error) {
      log.warn('The rules of older programs are left out:', error);
      return state;
    }
  }

  private async readProjection(): Promise<LegacyProjection | undefined> {
    const { enablementPath } = this.paths;
    const text = await readTextIfPresent(enablementPath);
    if (text === undefined) return undefined;
    const projection = parseJson(text);
    if (isLegacyProjection(projection)) return projection;
    throw new ExtensionStoreCorruptError(
      `Extension enablement projection is corrupt at ${enablementPath}.`,
    );
  }
}

async function isFolder(path: string): Promise<boolean> {
  return (await stat(path).catch(() => undefined))?.isDirectory() ?? false;
}

/** Fails when the id belongs to another extension. */
function findPolicy(
  { extensions }: StoreState,
  { id, name }: ExtensionIdentity,
): ExtensionPolicy | undefined {
  const policy = extensions[id];
  if (policy && policy.name !== name && !policy.declarationOnly) {
    throw new ExtensionConflictError(
      `Extension id ${id} belongs to "${policy.name}", not "${name}".`,
    );
  }
  return policy && { ...policy, name };
}

/** Some platforms have one folder for names that differ only in case. */
function assertNameIsFree({ extensions }: StoreState, { id, name }: ExtensionIdentity): void {
  const other = Object.entries(extensions).find(
    ([otherId, policy]) =>
      otherId !== id && !policy.declarationOnly && policy.name.toLowerCase() === name.toLowerCase(),
  );
  if (other) throw new ExtensionConflictError(`Another extension is called "${name}".`);
}

function applyScope(policy: ExtensionPolicy, activation: ScopeActivation): void {
  const isForUser = activation.scope === 'user';
  policy.defaultActivation = isForUser ? 'enabled' : 'disabled';
  policy.workspaceOverrides = isForUser
    ? {}
    : { [canonicalizeWorkspacePath(activation.workspacePath)]: 'enabled' };
  delete policy.legacyPathRules;
}

async function writeStateFile(path: string, state: StoreState): Promise<void> {
  await atomicWriteFile(path, `${JSON.stringify(state, null, 2)}\n`, {
    mode: 0o600,
    forceMode: process.platform !== 'win32',
    noFollow: true,
    flush: true,
  });
}

async function readTextIfPresent(path: string): Promise<string | undefined> {
  try {
    return await readFile(path, 'utf8');
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) return undefined;
    throw error;
  }
}

/** For each store the changes of this process, so that they don't wait for each other's lock. */
const queues = new Map<string, Promise<unknown>>();

const READ_ATTEMPTS = 5;
const LOCK_TIMES = { waitMs: 27_000, staleMs: 60_000 };

const log = createDebugLogger('EXTENSIONS');
