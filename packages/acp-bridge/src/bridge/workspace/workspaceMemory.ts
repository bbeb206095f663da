/** Tasks on the memories of the workspace. The agent does them without a session. */
import type { AutoMemoryType } from '@tarn-code/core/memory/store/topicDocuments';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { SERVE_CONTROL_EXT_METHODS } from '../../protocol/extMethods.ts';
import { WORKSPACE_MEMORY_REMEMBER_TIMEOUT_MS } from '../../timeouts/agentTimeouts.ts';
import { askAgent, type BridgeState } from '../bridgeState.ts';
import { withEnsuredWorkspaceControl } from './workspaceControl.ts';

const {
  workspaceMemoryRememberAvailability,
  workspaceMemoryRemember,
  workspaceMemoryForget,
  workspaceMemoryDream,
} = SERVE_CONTROL_EXT_METHODS;

type MemoryScope = 'user' | 'project';

/**
 * Both lists are required of the agent, and an answer without one is refused. Only the summary may
 * be missing, and then the result has no such key at all.
 */
export interface RememberResult {
  summary?: string;
  filesTouched: string[];
  touchedScopes: MemoryScope[];
}

export interface RemovedMemory {
  topic: AutoMemoryType;
  summary: string;
  filePath: string;
}

export interface ForgetResult {
  summary?: string;
  removedEntries: RemovedMemory[];
  touchedTopics: AutoMemoryType[];
  touchedScopes: MemoryScope[];
}

export interface DreamResult {
  summary?: string;
  touchedTopics: AutoMemoryType[];
  dedupedEntries: number;
}

/**
 * Only a literal `true` counts as available; any other value reads as no. This is a quick
 * question, so it keeps the init timeout that `askAboutMemory` falls back to, not the longer one
 * of the tasks.
 */
export async function isWorkspaceMemoryRememberAvailable(state: BridgeState): Promise<boolean> {
  const answer = await askAboutMemory(state, workspaceMemoryRememberAvailability, {});
  return readMember(answer, 'available') === true;
}

export async function runWorkspaceMemoryRemember(
  state: BridgeState,
  request: object,
): Promise<RememberResult> {
  const answer = await runTask(state, workspaceMemoryRemember, request);
  const filesTouched = readList(answer, 'filesTouched', readString);
  const touchedScopes = readList(answer, 'touchedScopes', readScope);
  // An empty list passes, because an empty array is truthy. Only a list that is missing or holds a
  // wrong entry comes back from `readList` as undefined and ends here.
  if (!filesTouched || !touchedScopes) throw malformed('remember');
  return { ...readSummary(answer, 'remember'), filesTouched, touchedScopes };
}

export async function runWorkspaceMemoryForget(
  state: BridgeState,
  request: object,
): Promise<ForgetResult> {
  const answer = await runTask(state, workspaceMemoryForget, request);
  const removedEntries = readList(answer, 'removedEntries', readRemovedMemory);
  const touchedTopics = readList(answer, 'touchedTopics', readTopic);
  // An answer may leave the scopes out, and they then follow from the topics. Topics `user` and
  // `feedback` both map to `user`, so the Set yields just one scope. If the topics themselves were
  // unreadable, this gives an empty list, and the check below still throws because of
  // `touchedTopics`. Scopes that are present but wrong are not replaced by derived ones.
  const touchedScopes =
    readMember(answer, 'touchedScopes') === undefined
      ? [...new Set(touchedTopics?.map(topic => SCOPE_OF_TOPIC[topic]))]
      : readList(answer, 'touchedScopes', readScope);
  if (!removedEntries || !touchedTopics || !touchedScopes) throw malformed('forget');
  return { ...readSummary(answer, 'forget'), removedEntries, touchedTopics, touchedScopes };
}

export async function runWorkspaceMemoryDream(state: BridgeState): Promise<DreamResult> {
  const answer = await runTask(state, workspaceMemoryDream, {});
  const touchedTopics = readList(answer, 'touchedTopics', readTopic);
  const dedupedEntries = readMember(answer, 'dedupedEntries');
  // The count is checked by type and not by truth, so 0 is a valid result. NaN and the infinities
  // are numbers to `typeof`, which is why `isFinite` is asked as well.
  if (!touchedTopics || typeof dedupedEntries !== 'number' || !Number.isFinite(dedupedEntries)) {
    throw malformed('dream');
  }
  return { ...readSummary(answer, 'dream'), touchedTopics, dedupedEntries };
}

/**
 * Remember, forget and dream share this one longer timeout; the availability question does not
 * come through here.
 */
function runTask(state: BridgeState, method: string, request: object): Promise<unknown> {
  return askAboutMemory(state, method, request, WORKSPACE_MEMORY_REMEMBER_TIMEOUT_MS);
}

function askAboutMemory(
  state: BridgeState,
  method: string,
  request: object,
  timeoutMs = state.limits.initTimeoutMs,
): Promise<unknown> {
  // The workspace is put in after the request, so a `cwd` in the request cannot send the task to
  // another directory.
  const params = { ...request, cwd: state.boundWorkspace };
  return withEnsuredWorkspaceControl(state, channel =>
    askAgent(state, channel, method, params, { timeoutMs }),
  );
}

/** Where the memories of a topic are kept, for answers that don't say so. */
const SCOPE_OF_TOPIC: Readonly<Record<AutoMemoryType, MemoryScope>> = {
  user: 'user',
  feedback: 'user',
  project: 'project',
  reference: 'project',
};

/**
 * Gives an object to spread, so that a missing summary adds no key to the result. A summary of
 * another type makes the whole answer malformed.
 */
function readSummary(answer: unknown, task: string): { summary?: string } {
  const summary = readMember(answer, 'summary');
  if (summary === undefined) return {};
  if (typeof summary !== 'string') throw malformed(task);
  return { summary };
}

/** Nothing for a list in which one entry is wrong. */
function readList<Item>(
  answer: unknown,
  name: string,
  read: (given: unknown) => Item | undefined,
): Item[] | undefined {
  const given = isRecord(answer) ? answer[name] : undefined;
  if (!Array.isArray(given)) return undefined;
  // A refused entry becomes an empty array, which `flatMap` drops, so the lengths differ as soon
  // as one entry is wrong. For scopes `['user', 'x']`, one item is left of two and the result is
  // undefined.
  const items = given.flatMap(each => read(each) ?? []);
  return items.length === given.length ? items : undefined;
}

function readString(given: unknown): string | undefined {
  return typeof given === 'string' ? given : undefined;
}

function readScope(given: unknown): MemoryScope | undefined {
  return given === 'user' || given === 'project' ? given : undefined;
}

function readTopic(given: unknown): AutoMemoryType | undefined {
  // The table of scopes doubles as the list of known topics, so a new topic needs its row there.
  // `Object.hasOwn` keeps inherited names such as `toString` from passing as topics.
  const isTopic = (name: unknown): name is AutoMemoryType =>
    typeof name === 'string' && Object.hasOwn(SCOPE_OF_TOPIC, name);
  return isTopic(given) ? given : undefined;
}

function readRemovedMemory(given: unknown): RemovedMemory | undefined {
  const topic = readTopic(readMember(given, 'topic'));
  const [summary, filePath] = [readText(given, 'summary'), readText(given, 'filePath')];
  return topic && summary !== undefined && filePath !== undefined
    ? { topic, summary, filePath }
    : undefined;
}

function malformed(task: string): Error {
  return new Error(`Malformed workspace memory ${task} response`);
}
