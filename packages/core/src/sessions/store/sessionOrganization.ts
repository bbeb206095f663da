// How the user arranges the sessions of a project: groups, pins and colours, in one file.
import { randomUUID } from 'node:crypto';
import { mkdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Storage } from '../../config/storage/storage.ts';
import { getErrorMessage, hasErrorCode } from '../../utils/errors/errors.ts';
import { atomicWriteJSON } from '../../utils/files/atomicWrite.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { readMember, readText } from '../../utils/json/members.ts';
import {
  dedupeGroups,
  FALLBACK_GROUP_COLOR,
  getNameKey,
  isPresetColor,
  MAX_GROUPS,
  normalizeGroupColor,
  normalizeGroupName,
  normalizeGroupOrder,
  normalizeSessionColor,
  type PresetColor,
  type SessionGroup,
  SessionOrganizationError,
  sortGroups,
} from './sessionGroups.ts';

/**
 * An entry as callers see it, with its values checked. `pinnedAt` is there exactly when `isPinned`
 * is true.
 */
export interface SessionOrganization {
  groupId: string | null;
  color: PresetColor | null;
  isPinned: boolean;
  pinnedAt?: string;
  updatedAt: string;
}

/**
 * A member left out keeps what is stored, which is why null has a meaning of its own.
 */
export interface SessionOrganizationUpdate {
  /** Null takes the session out of its group. */
  groupId?: string | null;
  isPinned?: boolean;
  /** Null takes the colour away. */
  color?: string | null;
}

export interface CommitOptions {
  /** Asked right before the file is replaced. Throws to keep the old one. */
  assertCanCommit?: (() => void | Promise<void>) | undefined;
}

/**
 * An entry as it came from the file. Only its being an object has been checked, so
 * `viewOrganization` tests each member before use.
 */
interface StoredSession {
  groupId?: unknown;
  color?: unknown;
  pinnedAt?: unknown;
  updatedAt?: unknown;
}

interface OrganizationStore {
  groups: SessionGroup[];
  sessions: Map<string, StoredSession>;
}

/**
 * Keeps nothing of the file in memory between calls. An operation waits for its turn in
 * `withStoreLock`, reads the whole file, changes the copy it got and writes all of it back. A
 * throw before the write therefore leaves the file as it was, and changes made so far to the copy
 * are simply dropped.
 */
export class SessionOrganizationService {
  private readonly path: string;
  private readonly onWarning: ((message: string) => void) | undefined;
  /** A file that can't be read must not be replaced: what the user arranged would be lost. */
  private hasReadFailed = false;

  constructor(storage: Pick<Storage, 'getProjectDir'>, onWarning?: (message: string) => void) {
    this.path = join(storage.getProjectDir(), 'session-organization.json');
    this.onWarning = onWarning;
  }

  readSnapshot(): Promise<{
    groups: SessionGroup[];
    sessions: Map<string, SessionOrganization>;
  }> {
    return this.withStoreLock(async () => {
      const { groups, sessions } = await this.readStore();
      // A session may name a group that is gone or was dropped while reading. It is shown without
      // a group, but only in the view: nothing is written here.
      const known = new Set(groups.map(({ id }) => id));
      const views = new Map<string, SessionOrganization>();
      for (const [sessionId, stored] of sessions) {
        const view = viewOrganization(stored);
        if (view.groupId !== null && !known.has(view.groupId)) {
          this.onWarning?.(`Session ${sessionId} names a group that is missing: ${view.groupId}`);
          view.groupId = null;
        }
        views.set(sessionId, view);
      }
      return { groups: sortGroups(groups), sessions: views };
    });
  }

  async listGroups(): Promise<SessionGroup[]> {
    return (await this.readSnapshot()).groups;
  }

  /**
   * Name and color are checked before the lock is taken, so bad input is refused without reading
   * the file. Name clashes and the limit depend on the stored groups and have to be checked
   * inside.
   */
  async createGroup(wanted: { name: unknown; color: unknown }): Promise<SessionGroup> {
    const name = normalizeGroupName(wanted.name);
    const color = normalizeGroupColor(wanted.color);
    return this.withStoreLock(async () => {
      const store = await this.readStore();
      assertNameIsFree(store.groups, name);
      if (store.groups.length >= MAX_GROUPS) {
        throw new SessionOrganizationError(
          'group_limit_reached',
          `Maximum number of groups (${MAX_GROUPS}) reached`,
        );
      }
      // A new group goes last. The -1 makes the first one 0; with orders 0 and 4 the next is 5, as
      // gaps are not filled. At the largest safe integer the order stays there, and the new group
      // shares it.
      const lastOrder = Math.max(-1, ...store.groups.map(({ order }) => order));
      const now = new Date().toISOString();
      const group: SessionGroup = {
        id: randomUUID(),
        name,
        color,
        order: Math.min(lastOrder + 1, Number.MAX_SAFE_INTEGER),
        createdAt: now,
        updatedAt: now,
      };
      store.groups.push(group);
      await this.writeStore(store);
      return group;
    });
  }

  /**
   * Members left undefined stay as they are. The members are checked one after the other, but a
   * bad order also undoes a good name, since nothing is written until all have passed.
   */
  updateGroup(
    groupId: string,
    changes: { name?: unknown; color?: unknown; order?: unknown },
  ): Promise<SessionGroup> {
    return this.withStoreLock(async () => {
      const store = await this.readStore();
      const group = store.groups.find(({ id }) => id === groupId);
      if (!group) throw createGroupNotFoundError(groupId);
      if (changes.name !== undefined) {
        const name = normalizeGroupName(changes.name);
        // The group itself is left out, or changing just the case of its name, "two" to "Two",
        // would clash with itself.
        assertNameIsFree(
          store.groups.filter(other => other !== group),
          name,
        );
        group.name = name;
      }
      if (changes.color !== undefined) group.color = normalizeGroupColor(changes.color);
      if (changes.order !== undefined) group.order = normalizeGroupOrder(changes.order);
      group.updatedAt = new Date().toISOString();
      await this.writeStore(store);
      return group;
    });
  }

  /** Its sessions stay, without a group. */
  deleteGroup(groupId: string): Promise<boolean> {
    return this.withStoreLock(async () => {
      const store = await this.readStore();
      const groups = store.groups.filter(({ id }) => id !== groupId);
      // Nothing was filtered out, so the id is unknown and the file is not touched.
      if (groups.length === store.groups.length) return false;
      const updatedAt = new Date().toISOString();
      for (const [sessionId, stored] of store.sessions) {
        if (stored.groupId !== groupId) continue;
        // Setting a key that the map already has adds no entry, so it is fine to do while looping
        // over it. Both changes, to sessions and to groups, reach the disk in the same write.
        store.sessions.set(sessionId, { ...stored, groupId: null, updatedAt });
      }
      await this.writeStore({ ...store, groups });
      return true;
    });
  }

  updateSessionOrganization(
    sessionId: string,
    { groupId, isPinned, color }: SessionOrganizationUpdate,
  ): Promise<SessionOrganization> {
    return this.withStoreLock(async () => {
      const store = await this.readStore();
      const view = viewOrganization(store.sessions.get(sessionId));
      // With nothing to change there is no write, and `updatedAt` stays the same.
      if (groupId === undefined && isPinned === undefined && color === undefined) return view;
      if (color !== undefined) view.color = color === null ? null : normalizeSessionColor(color);
      if (groupId !== undefined) {
        // Null needs no lookup, as it means no group.
        const isKnown = groupId === null || store.groups.some(({ id }) => id === groupId);
        if (!isKnown) throw createGroupNotFoundError(groupId);
        view.groupId = groupId;
      }
      const now = new Date().toISOString();
      // Left out, `isPinned` falls back to the stored state. Pinning what is pinned keeps the
      // first time, pinning anew takes the present one, and false leaves `pinnedAt` out of the
      // entry, which is all that unpinning is.
      const pinnedAt = (isPinned ?? view.isPinned) ? (view.pinnedAt ?? now) : undefined;
      // Built from the view and not from the old entry, so a stored color or group id that failed
      // the checks becomes null.
      const stored: StoredSession = {
        groupId: view.groupId,
        color: view.color,
        ...(pinnedAt && { pinnedAt }),
        updatedAt: now,
      };
      store.sessions.set(sessionId, stored);
      await this.writeStore(store);
      return viewOrganization(stored);
    });
  }

  removeSession(sessionId: string, options?: CommitOptions): Promise<void> {
    return this.removeSessions([sessionId], options);
  }

  async removeSessions(sessionIds: readonly string[], options?: CommitOptions): Promise<void> {
    if (sessionIds.length === 0) return;
    await this.withStoreLock(async () => {
      const store = await this.readStore();
      // `delete` tells whether there was an entry, so unknown ids don't count. If none is left
      // there is no write, and `assertCanCommit` is not asked either.
      const removed = [...new Set(sessionIds)].filter(id => store.sessions.delete(id));
      if (removed.length > 0) await this.writeStore(store, options);
    });
  }

  /** One operation after the other, over all services of this process. */
  private async withStoreLock<Result>(operation: () => Promise<Result>): Promise<Result> {
    // Waits for the last operation on the same path. An operation must not call a method that
    // takes this lock again for that path: it would wait for itself for ever.
    const result = (lastOperations.get(this.path) ?? Promise.resolve()).then(operation);
    // The next in the queue waits for this promise, which never rejects, so one failed operation
    // doesn't fail those after it. The caller still gets the error from `result`.
    const settled = result.then(
      () => {},
      () => {},
    );
    // Set before the first await, so that a call made right after this one already finds it and
    // queues behind it.
    lastOperations.set(this.path, settled);
    try {
      return await result;
    } finally {
      // Only the last in the queue clears the entry. If an earlier one did, a new call would find
      // no entry and run beside those still waiting.
      if (lastOperations.get(this.path) === settled) lastOperations.delete(this.path);
    }
  }

  /**
   * A file that doesn't exist is an empty store that may be written. Any other failure, bad JSON
   * or a wrong form included, also gives an empty store, but sets the flag that makes `writeStore`
   * refuse. Reading thus goes on with nothing arranged while changes fail.
   */
  private async readStore(): Promise<OrganizationStore> {
    // Reset at each read, so a file that has been mended or deleted can be written again without a
    // new service.
    this.hasReadFailed = false;
    let value: unknown;
    try {
      value = JSON.parse(await readFile(this.path, 'utf8'));
      if (!Array.isArray(readMember(value, 'groups')) || !isRecord(readMember(value, 'sessions')))
        throw new Error('it has another form');
    } catch (error) {
      if (!hasErrorCode(error, 'ENOENT')) {
        this.hasReadFailed = true;
        this.onWarning?.(
          `The session organization store ${this.path} could not be read: ${getErrorMessage(error)}`,
        );
      }
      return { groups: [], sessions: new Map() };
    }
    const groups = readMember(value, 'groups');
    const sessions = Object.entries(Object(readMember(value, 'sessions')));
    // `flatMap` leaves out the groups for which `readGroup` gives undefined. Session entries that
    // are not objects are left out too.
    return {
      groups: dedupeGroups(
        (Array.isArray(groups) ? groups : []).flatMap(group => this.readGroup(group) ?? []),
        message => this.onWarning?.(message),
      ),
      sessions: new Map(
        sessions.filter((entry): entry is [string, StoredSession] => isRecord(entry[1])),
      ),
    };
  }

  /**
   * A group lacking any member, or with an order that is no finite number, is dropped as a whole.
   * An unsupported color alone doesn't cost the group: it gets the fallback instead.
   */
  private readGroup(value: unknown): SessionGroup | undefined {
    const [id, name, color, createdAt, updatedAt] = [
      'id',
      'name',
      'color',
      'createdAt',
      'updatedAt',
    ].map(member => readText(value, member));
    const order = readMember(value, 'order');
    const isWhole =
      id !== undefined &&
      name !== undefined &&
      color !== undefined &&
      createdAt !== undefined &&
      updatedAt !== undefined &&
      typeof order === 'number' &&
      Number.isFinite(order);
    if (!isWhole) {
      this.onWarning?.('Dropped a malformed session group.');
      return undefined;
    }
    return { id, name, color: this.readColor(id, name, color), order, createdAt, updatedAt };
  }

  private readColor(id: string, name: string, color: string): string {
    try {
      return normalizeGroupColor(color);
    } catch {
      this.warnOnce(
        `${id} ${color}`,
        `Session group "${name}" (id: ${id}) uses unsupported color "${color}"; using "${FALLBACK_GROUP_COLOR}"`,
      );
      return FALLBACK_GROUP_COLOR;
    }
  }

  /**
   * Relies on `hasReadFailed` from the `readStore` call of the same operation, so it has to run
   * after that and under the same lock.
   */
  private async writeStore(
    { groups, sessions }: OrganizationStore,
    { assertCanCommit }: CommitOptions = {},
  ): Promise<void> {
    if (this.hasReadFailed) {
      throw new SessionOrganizationError(
        'session_organization_store_unreadable',
        `Cannot update session organization store because it could not be read: ${this.path}. Delete the file to reset session organization (group/pin data will be lost), or restore it from backup.`,
      );
    }
    // The project folder may not exist before something is first stored in it.
    await mkdir(dirname(this.path), { recursive: true });
    await atomicWriteJSON(
      this.path,
      {
        schemaVersion: SCHEMA_VERSION,
        groups: sortGroups(groups),
        sessions: Object.fromEntries(sessions),
      },
      { mode: 0o600, ...(assertCanCommit && { assertCanCommit }) },
    );
  }

  /**
   * The file is read anew for each operation, so without this the same warning would come every
   * time. It is given once per store, key and process, whichever service reads first. With the
   * color in the key, another bad color of the same group is reported again.
   */
  private warnOnce(key: string, message: string): void {
    const warned = givenWarnings.get(this.path) ?? new Set();
    givenWarnings.set(this.path, warned);
    if (warned.has(key)) return;
    warned.add(key);
    this.onWarning?.(message);
  }
}

const SCHEMA_VERSION = 1;

/** By the path of the store. */
const lastOperations = new Map<string, Promise<void>>();
/**
 * Outside the class, like the queue above, so that several services for the same project share
 * them.
 */
const givenWarnings = new Map<string, Set<string>>();

/**
 * For a session without an entry the default gives no group, no color, not pinned, and
 * 1970-01-01T00:00:00.000Z as the time of change. Being pinned is not stored as such: it follows
 * from a text in `pinnedAt`.
 */
function viewOrganization(stored: StoredSession = {}): SessionOrganization {
  const { groupId, color, pinnedAt, updatedAt } = stored;
  return {
    groupId: typeof groupId === 'string' ? groupId : null,
    color: isPresetColor(color) ? color : null,
    isPinned: typeof pinnedAt === 'string',
    ...(typeof pinnedAt === 'string' && { pinnedAt }),
    updatedAt: typeof updatedAt === 'string' ? updatedAt : new Date(0).toISOString(),
  };
}

/**
 * Compares the keys of both names and not the names, so spellings that `getNameKey` maps to the
 * same key count as taken.
 */
function assertNameIsFree(groups: readonly SessionGroup[], name: string): void {
  if (!groups.some(group => getNameKey(group.name) === getNameKey(name))) return;
  throw new SessionOrganizationError(
    'group_name_conflict',
    `Group name already exists: ${name}`,
    'name',
  );
}

function createGroupNotFoundError(groupId: string | null): SessionOrganizationError {
  return new SessionOrganizationError('group_not_found', `Group not found: ${groupId}`, 'groupId');
}
