import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { findScalar, findTodoCards, firstString } from './jsonSearch.ts';

export interface SkivTodoTask {
  taskId: string;
  title: string;
  creatorId?: string;
  creatorName?: string;
  /** The record from which it was read. */
  data: Record<string, unknown>;
}

/** Open todos, page by page. `readPage` gives the answer of the program. */
export async function listTodoPages(
  readPage: (page: number, size: number) => Promise<unknown>,
  signal?: AbortSignal,
): Promise<SkivTodoTask[]> {
  // Keyed by id, as a task may move to another page while the pages are read. The later record
  // then replaces the earlier one, but keeps its place in the order.
  const tasks = new Map<string, SkivTodoTask>();
  for (let page = 1; page <= MAX_TODO_PAGES; page++) {
    signal?.throwIfAborted();
    const response = await readPage(page, TODO_PAGE_SIZE);
    const cards = findTodoCards(response);
    if (!cards) throw new Error('SKIV todo response did not contain a todoCards list.');
    for (const card of cards) {
      const task = parseTodoTask(card);
      if (!task) throw new Error('SKIV todo response contained a task without taskId.');
      tasks.set(task.taskId, task);
    }
    // Anything but a literal `true` ends the listing, also a missing `hasMore`.
    if (findScalar(response, ['hasMore']) !== true) return [...tasks.values()];
    if (cards.length === 0) {
      throw new Error('SKIV todo pagination returned an empty page with hasMore.');
    }
  }
  throw new Error(`SKIV todo pagination exceeded ${MAX_TODO_PAGES} pages.`);
}

/**
 * Fields are tried under several names, the first match wins. A task without a title shows its id
 * instead, and creator fields that aren't found are left out.
 */
export function parseTodoTask(record: unknown, fallbackId?: string): SkivTodoTask | undefined {
  if (!isRecord(record)) return undefined;
  const taskId = firstString(record, ['taskId', 'task_id', 'id']) ?? fallbackId;
  if (taskId === undefined) return undefined;
  const creator = ['creator', 'creatorInfo', 'creatorUser'].map(key => record[key]).find(isRecord);
  const creatorId = firstString(record, CREATOR_ID_KEYS) ?? firstString(creator, PERSON_ID_KEYS);
  const creatorName =
    firstString(record, ['creatorName', 'creator_name']) ??
    firstString(creator, ['name', 'nick', 'displayName']);
  return {
    taskId,
    title: firstString(record, ['subject', 'title', 'name']) ?? taskId,
    ...(creatorId !== undefined && { creatorId }),
    ...(creatorName !== undefined && { creatorName }),
    data: record,
  };
}

/**
 * `creator` is here and also among the records searched above, since it can hold either the id
 * itself or a person with an id inside.
 */
const CREATOR_ID_KEYS = [
  'creatorId',
  'creator_id',
  'creator',
  'creatorUserId',
  'creatorUid',
  'creatorStaffId',
];
const PERSON_ID_KEYS = ['userId', 'uid', 'staffId', 'openChimewellId', 'id'];
/**
 * With 50 tasks a page this allows for 1,000 tasks. If page 20 still reports more, the listing
 * throws.
 */
const MAX_TODO_PAGES = 20;
const TODO_PAGE_SIZE = 50;
