/*
 * Keeps the secondary workspaces of one primary workspace, with optional display names, in a JSON
 * file. A missing file reads as an empty list, while malformed content throws. Changes go through
 * `update`, which reads the file anew under a lock, lets a callback alter that snapshot, and
 * writes it back only if the callback reports a change. Names are stored apart from the paths,
 * under registration ids, so adding and removing must keep both parts in step.
 */
import { mkdir } from 'node:fs/promises';
import { dirname, isAbsolute, join } from 'node:path';
import { MAX_WORKSPACE_PATH_LENGTH, ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { atomicWriteFileSync } from '@tarn-code/core/utils/files/atomicWrite';
import { withFileLock } from '@tarn-code/core/utils/files/fileLock';
import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { normalizedScopePath, workspaceRegistrationId } from './workspaceRegistrationId.ts';

/** The workspaces that come back when the daemon is started for the same project again. */
export interface WorkspaceRegistrations {
  schemaVersion: number;
  primaryWorkspace: string;
  workspaces: string[];
  /** By registration id. */
  displayNames?: Record<string, string>;
}

/**
 * Holds no registrations in memory. Each call reads the file, so instances in several daemons see
 * each other's changes.
 */
export class WorkspaceRegistrationStore {
  readonly path: string;
  private readonly primaryWorkspace: string;

  constructor(primaryWorkspace: string, userFolder = Storage.getGlobalTarnDir()) {
    this.primaryWorkspace = validateWorkspacePath(primaryWorkspace, 'primaryWorkspace');
    this.path = getWorkspaceRegistrationStorePath(primaryWorkspace, userFolder);
  }

  read(): WorkspaceRegistrations {
    const { primaryWorkspace } = this;
    const text = readTextIfPresent(this.path);
    const none = { schemaVersion: SCHEMA_VERSION, primaryWorkspace, workspaces: [] };
    // Only the workspaces and names are taken from the file. The version and the primary workspace
    // come from this store, and the next write states them again.
    return text === undefined ? none : { ...none, ...parseRegistrations(text, this.path) };
  }

  /** Whether the file has changed. */
  async add(workspace: string, displayName?: string): Promise<boolean> {
    // Path and name are checked before `update`, so bad input fails without a lock or a folder
    // being made.
    const path = validateWorkspacePath(workspace, 'workspace');
    const name = normalizeWorkspaceDisplayName(displayName ?? '');
    if (isSameWorkspace(path, this.primaryWorkspace)) {
      throw new WorkspaceRegistrationStoreError(
        'Primary workspace cannot be stored as a secondary registration',
      );
    }
    return this.update(snapshot => {
      // Asked before the limit, so adding a known workspace to a full store returns false instead
      // of throwing. Its present name stays, even if another one was given.
      if (snapshot.workspaces.some(each => isSameWorkspace(each, path))) return false;
      if (snapshot.workspaces.length >= MAX_SECONDARY_WORKSPACES) {
        throw new WorkspaceRegistrationStoreLimitError();
      }
      snapshot.workspaces.push(path);
      setDisplayName(snapshot, workspaceRegistrationId(path), name);
      return true;
    });
  }

  /** How many there are of these, also of those that had this name before. Without a name it is cleared. */
  async setDisplayNameByIds(ids: readonly string[], displayName?: string): Promise<number> {
    const name = normalizeWorkspaceDisplayName(displayName ?? '');
    // The name has been checked by now, so an invalid one throws even when there are no ids.
    if (ids.length === 0) return 0;
    let matched = 0;
    await this.update(snapshot => {
      const found = snapshot.workspaces.map(workspaceRegistrationId).filter(id => ids.includes(id));
      // Carried out of the callback because `update` only tells whether something was written. Two
      // workspaces that both have the name already give 2 without a write.
      matched = found.length;
      // `map` renames all of them before `includes` looks at the results. With `some`, the
      // renaming would stop at the first change.
      return found.map(id => setDisplayName(snapshot, id, name)).includes(true);
    });
    return matched;
  }

  async removeByIds(ids: readonly string[]): Promise<number> {
    if (ids.length === 0) return 0;
    let removed = 0;
    await this.update(snapshot => {
      const isGone = (workspace: string) => ids.includes(workspaceRegistrationId(workspace));
      const gone = snapshot.workspaces.filter(isGone);
      removed = gone.length;
      snapshot.workspaces = snapshot.workspaces.filter(each => !isGone(each));
      // A name left behind would come back as soon as the same folder is added again, since its id
      // is the same.
      for (const each of gone) setDisplayName(snapshot, workspaceRegistrationId(each), undefined);
      return removed > 0;
    });
    return removed;
  }

  async removeById(id: string): Promise<boolean> {
    return (await this.removeByIds([id])) > 0;
  }

  /** Other daemons may have the same primary workspace. `mutate` says whether it has changed anything. */
  async update(mutate: (snapshot: WorkspaceRegistrations) => boolean): Promise<boolean> {
    // The mode applies only to folders that are created here; one that exists keeps its own.
    await mkdir(dirname(this.path), { recursive: true, mode: 0o700 });
    return withFileLock(this.path, () => {
      // Read inside the lock: a snapshot from before it could lack what another daemon has just
      // added, and writing it would undo that. If reading or `mutate` throws, nothing is written.
      const snapshot = this.read();
      if (!mutate(snapshot)) return false;
      const text = `${JSON.stringify(snapshot, null, 2)}\n`;
      // `read` by itself takes no lock, so the file has to be replaced as a whole and not bit by
      // bit.
      atomicWriteFileSync(this.path, text, { mode: 0o600, forceMode: true, flush: true });
      return true;
    });
  }
}

export function getWorkspaceRegistrationStorePath(primary: string, userFolder: string): string {
  return join(userFolder, 'daemon', 'workspaces', `${workspaceRegistrationId(primary)}.json`);
}

/** Nothing for an empty name. */
export function normalizeWorkspaceDisplayName(value: unknown): string | undefined {
  if (typeof value !== 'string') {
    throw new WorkspaceDisplayNameValidationError('Workspace display name must be a string');
  }
  // Trimmed before the checks: 128 characters between two spaces pass, and a tab at either end is
  // dropped, while one in the middle is refused.
  const name = value.trim();
  if (name.length > MAX_WORKSPACE_DISPLAY_NAME_LENGTH) {
    throw new WorkspaceDisplayNameValidationError(
      `Workspace display name exceeds ${MAX_WORKSPACE_DISPLAY_NAME_LENGTH} characters`,
    );
  }
  if (/\p{Cc}/u.test(name)) {
    throw new WorkspaceDisplayNameValidationError(
      'Workspace display name contains control characters',
    );
  }
  return name || undefined;
}

export function validateWorkspacePath(value: unknown, label: string): string {
  if (typeof value !== 'string' || !isAbsolute(value)) {
    throw new WorkspaceRegistrationStoreError(`${label} must be an absolute path`);
  }
  if (value.includes('\0') || value.length > MAX_WORKSPACE_PATH_LENGTH) {
    throw new WorkspaceRegistrationStoreError(`${label} is invalid`);
  }
  // Returned as it was spelled, without normalizing. Comparisons therefore have to go through
  // `isSameWorkspace` and not `===`.
  return value;
}

export function validateStoredDisplayName(value: unknown, label: string): string {
  let name: string | undefined;
  try {
    name = normalizeWorkspaceDisplayName(value);
  } catch (error) {
    // A bad name in a request is a 400, but one found in the file is turned into a store error
    // with status 500.
    throw new WorkspaceRegistrationStoreError(`${label} is invalid: ${getErrorMessage(error)}`);
  }
  if (name === undefined) throw new WorkspaceRegistrationStoreError(`${label} must not be empty`);
  return name;
}

/**
 * One bad path or name rejects the whole file. As `update` reads before it writes, a file that
 * can't be understood is not overwritten.
 */
function parseRegistrations(text: string, path: string): Partial<WorkspaceRegistrations> {
  let content: unknown;
  try {
    content = JSON.parse(text);
  } catch (error) {
    throw new WorkspaceRegistrationStoreError(`${path} is invalid: ${getErrorMessage(error)}`);
  }
  if (!isRecord(content) || !Array.isArray(content['workspaces'])) {
    throw new WorkspaceRegistrationStoreError(`${path} is invalid`);
  }
  const { displayNames } = content;
  const names = Object.entries(isRecord(displayNames) ? displayNames : {}).map(
    ([id, name]) => [id, validateStoredDisplayName(name, `displayNames.${id}`)] as const,
  );
  return {
    workspaces: content['workspaces'].map((each, index) =>
      validateWorkspacePath(each, `workspaces[${index}]`),
    ),
    ...(names.length > 0 && { displayNames: Object.fromEntries(names) }),
  };
}

/** Whether that was a change. */
function setDisplayName(
  snapshot: WorkspaceRegistrations,
  id: string,
  name: string | undefined,
): boolean {
  const { [id]: present, ...others } = snapshot.displayNames ?? {};
  // Also true when a name is cleared that was never there, as both are undefined then.
  if (present === name) return false;
  const names = name === undefined ? others : { ...others, [id]: name };
  // The key goes away with the last name, so the file never holds an empty `displayNames`.
  if (Object.keys(names).length > 0) snapshot.displayNames = names;
  else delete snapshot.displayNames;
  return true;
}

function isSameWorkspace(left: string, right: string): boolean {
  return normalizedScopePath(left) === normalizedScopePath(right);
}

export class WorkspaceDisplayNameValidationError extends ServeError {
  override readonly name = 'WorkspaceDisplayNameValidationError';

  constructor(message: string) {
    super(message, { status: 400, code: 'invalid_display_name' });
  }
}

export class WorkspaceRegistrationStoreError extends ServeError {
  override readonly name: string = 'WorkspaceRegistrationStoreError';

  constructor(message: string) {
    super(message, { status: 500, code: 'workspace_registration_store_error' });
  }
}

/**
 * Has the same status and code as the refusal by the daemon's own limit, so clients can treat both
 * alike.
 */
export class WorkspaceRegistrationStoreLimitError extends ServeError {
  override readonly name = 'WorkspaceRegistrationStoreLimitError';

  constructor() {
    super(`Workspace registration store limit of ${MAX_SECONDARY_WORKSPACES} reached`, {
      status: 409,
      code: 'workspace_limit',
    });
  }
}

const SCHEMA_VERSION = 1;
/**
 * Together with the primary workspace this makes 25, the number in the daemon's own limit.
 */
const MAX_SECONDARY_WORKSPACES = 24;
const MAX_WORKSPACE_DISPLAY_NAME_LENGTH = 128;
