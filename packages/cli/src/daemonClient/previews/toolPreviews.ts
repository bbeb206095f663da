/*
 * Turns the arguments of a tool call into a small typed preview. The detectors are tried in the
 * order of their list and the first answer is taken, so this order decides between shapes that
 * overlap. They look arguments up under many alternative names; some also want a fitting tool
 * name, since an argument like `query` or `prompt` proves little alone. The tables of names stand
 * at the end of the module and are read when a detector runs, so no detector may be called while
 * the module is still loading.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { describeRedacted, getFirstString, getNumber, stringifyJson } from '../events/accessors.ts';
import { isSensitiveKey, redactSensitiveFields } from '../events/redaction.ts';
import { extractAskUserQuestions, type UserQuestion } from './askUserQuestions.ts';
import * as patterns from './toolNamePatterns.ts';

/** What a call does, as far as its arguments show it. */
export type ToolPreview =
  | { kind: 'mcp_invocation'; serverId: string; toolName: string; argsSummary?: string }
  | { kind: 'subagent_delegation'; agentName: string; task: string; parentDelegationId?: string }
  | { kind: 'questions'; questions: UserQuestion[] }
  | { kind: 'file_diff'; path: string; oldText?: string; newText?: string; patch?: string }
  | { kind: 'file_read'; path: string; range?: [first: number, last: number] }
  | { kind: 'search'; query: string; resultCount?: number; top?: string[] }
  | { kind: 'image_generation'; prompt: string; thumbnailUrl?: string; model?: string }
  | { kind: 'code_block'; code: string; language?: string; origin?: string }
  | { kind: 'web_fetch'; url: string; method?: string }
  | { kind: 'command'; command: string; directory?: string }
  | { kind: 'rows'; rows: PreviewRow[] }
  | { kind: 'generic'; summary: string };

/**
 * One labelled line, for calls that fit no richer kind.
 */
export interface PreviewRow {
  label: string;
  value: string;
}

/**
 * What the caller knows of the tool besides its arguments. Either may be missing; the kind only
 * helps to recognize a delegation.
 */
export interface CallNames {
  toolName?: string | undefined;
  toolKind?: string | undefined;
}

/**
 * Undefined means that the call isn't of this kind and the next detector may try. The input is
 * unknown, so a detector has to cope with values that aren't records.
 */
type Detect = (input: unknown, names?: CallNames) => ToolPreview | undefined;

/** The first that fits counts: a search of a tool server is above all a call of that server. */
export function createToolPreview(input: unknown, names: CallNames = {}): ToolPreview | undefined {
  for (const detect of DETECTORS) {
    const preview = detect(input, names);
    if (preview) return preview;
  }
  return undefined;
}

export const detectMcpInvocation: Detect = (input, names) => {
  // The server is the shortest text before the next `__`, and the rest is the tool:
  // `mcp__srv__do_it` gives `srv` and `do_it`. The tool may be empty, as in `mcp__srv__`, which is
  // why it is compared with undefined below.
  const [, serverId, toolName] = /^mcp__(?!__)(.+?)__(.*)$/s.exec(nameOf(input, names)) ?? [];
  if (!serverId || toolName === undefined) return undefined;
  const argsSummary = summarizeArguments(input);
  // Spreading undefined or '' adds nothing, so optional members are left out instead of being set
  // to undefined. The other detectors build their previews in the same way.
  return { kind: 'mcp_invocation', serverId, toolName, ...(argsSummary && { argsSummary }) };
};

export const detectSubagentDelegation: Detect = (input, { toolName = '', toolKind = '' } = {}) => {
  const isDelegation = patterns.DELEGATE.test(toolName) || /agent/i.test(toolKind);
  // Our own tool has a name that many others may have, too.
  const isOwn = toolName === 'agent' && readText(input, 'subagent_type') !== undefined;
  if (!(isDelegation || isOwn) || !isRecord(input)) return undefined;
  const agentName = getFirstString(input, KEYS.agentName);
  const task = getFirstString(input, KEYS.task);
  // Either of the two is enough, and a placeholder stands in for the other: `Task` with only a
  // description `d` gets the agent name `subagent`.
  if (!agentName && !task) return undefined;
  const parentDelegationId = getFirstString(input, KEYS.parentDelegation);
  return {
    kind: 'subagent_delegation',
    agentName: agentName ?? 'subagent',
    task: task ?? '(no task description)',
    ...(parentDelegationId && { parentDelegationId }),
  };
};

/**
 * Goes by the arguments alone. When no question can be read from them, the call stays open for the
 * later detectors.
 */
const detectQuestions: Detect = input => {
  const questions = extractAskUserQuestions(input);
  return questions.length > 0 ? { kind: 'questions', questions } : undefined;
};

export const detectFileDiff: Detect = (input, { toolName = '' } = {}) => {
  const path = getFirstString(input, KEYS.path);
  if (!path) return undefined;
  const oldText = getFirstString(input, KEYS.oldText);
  const patch = getFirstString(input, KEYS.patch);
  // `content` may be what was written or what was read. It counts as new text only if the name
  // speaks of writing or an old text is given: `write_file` with a path and `content` is a diff,
  // `read_file` with the same arguments is not.
  const isWriting = patterns.WRITE_INTENT.test(toolName) || oldText !== undefined;
  const newText =
    getFirstString(input, KEYS.newText) ?? (isWriting ? readText(input, 'content') : undefined);
  // One text that isn't empty is enough, so an edit that replaces `x` by nothing is still a diff,
  // without `newText`.
  if (!oldText && !newText && !patch) return undefined;
  return {
    kind: 'file_diff',
    path,
    ...(oldText && { oldText }),
    ...(newText && { newText }),
    ...(patch && { patch }),
  };
};

export const detectFileRead: Detect = (input, names) => {
  const path = getFirstString(input, KEYS.path);
  if (!path) return undefined;
  const range = readLineRange(input);
  // A line range is proof enough under any tool name. Without one, the name has to sound like
  // reading.
  if (!range && !patterns.READ.test(nameOf(input, names))) return undefined;
  return { kind: 'file_read', path, ...(range && { range }) };
};

export const detectSearch: Detect = (input, { toolName = '' } = {}) => {
  const query = getFirstString(input, KEYS.query);
  if (!query) return undefined;
  const [results, matches] = [readMember(input, 'results'), readMember(input, 'matches')];
  const lists = [results, matches].filter(Array.isArray);
  const count = getNumber(input, 'resultCount');
  // A query alone doesn't make a search: the name, a count or a list of results has to confirm it.
  // So `shell` with a pattern and `matches` is a search, too.
  if (!patterns.SEARCH.test(toolName) && count === undefined && lists.length === 0)
    return undefined;
  // A count that the tool states goes before the length of the list, which may hold only a part:
  // an empty `results` with a `total` of 40 gives 40.
  const resultCount = count ?? getNumber(input, 'total') ?? lists[0]?.length;
  const first = results ?? matches;
  const top = Array.isArray(first)
    ? first.slice(0, MAX_SEARCH_TOP_RESULTS).map(describeResult).filter(Boolean)
    : [];
  return {
    kind: 'search',
    query,
    ...(resultCount !== undefined && { resultCount }),
    ...(top.length > 0 && { top }),
  };
};

export const detectImageGeneration: Detect = (input, { toolName = '' } = {}) => {
  const prompt = getFirstString(input, KEYS.imagePrompt);
  // The prompt is also looked for under `description` and `query`, which many tools have, so the
  // name must speak of images.
  if (!prompt || !patterns.IMAGE_GENERATION.test(toolName)) return undefined;
  const thumbnailUrl = getFirstString(input, KEYS.thumbnail);
  const model = getFirstString(input, KEYS.model);
  return {
    kind: 'image_generation',
    prompt,
    ...(thumbnailUrl && { thumbnailUrl }),
    ...(model && { model }),
  };
};

export const detectCodeBlock: Detect = (input, { toolName = '' } = {}) => {
  const code = getFirstString(input, KEYS.code);
  const language = getFirstString(input, KEYS.language);
  // A given language is enough; otherwise the name must be that of a code tool, as with
  // `eslint_fix`.
  if (!code || !(language || patterns.CODE_TOOL.test(toolName))) return undefined;
  const origin = getFirstString(input, KEYS.origin);
  return { kind: 'code_block', code, ...(language && { language }), ...(origin && { origin }) };
};

export const detectWebFetch: Detect = input => {
  const url = getFirstString(input, KEYS.url);
  if (!url || !/^[a-z][a-z0-9+.-]*:/i.test(url)) return undefined;
  const method = getFirstString(input, KEYS.method);
  return { kind: 'web_fetch', url, ...(method && { method }) };
};

const detectCommand: Detect = input => {
  const command = readText(input, 'command');
  // Shares its names with the row labelled `Cwd`, so a change there changes commands as well.
  const directory = getFirstString(input, ROW_KEYS.Cwd);
  return command ? { kind: 'command', command, ...(directory && { directory }) } : undefined;
};

const detectRows: Detect = input => {
  const rows = isRecord(input) ? collectPreviewRows(input) : [];
  return rows.length > 0 ? { kind: 'rows', rows } : undefined;
};

/** For calls of which nothing else is known. */
export function collectPreviewRows(input: Readonly<Record<string, unknown>>): PreviewRow[] {
  // Known arguments come first, in the order of `ROW_KEYS`. If there is even one, the others
  // aren't shown at all.
  const named = Object.entries(ROW_KEYS).flatMap(([label, keys]) => {
    const value = getFirstString(input, keys);
    return value ? [{ label, value }] : [];
  });
  if (named.length > 0) return named;
  // Cut to four before filtering, so an entry that is dropped still uses up a place: `mode`,
  // `force`, an empty list, `token` and `fifth` give three rows, not four.
  return Object.entries(input)
    .slice(0, 4)
    .filter(([, value]) => value !== undefined && value !== null && typeof value !== 'object')
    .map(([label, value]) => ({
      label,
      value: isSensitiveKey(label) ? '[redacted]' : describeRedacted(value),
    }));
}

/**
 * The order matters. A diff goes before a read because an edit with a line range would also pass
 * as a read. The rows stay last, since they accept nearly any record with a simple value and would
 * hide whatever came after them. The list is filled while the module loads, so it has to stand
 * below the detectors.
 */
const DETECTORS: readonly Detect[] = [
  detectMcpInvocation,
  detectSubagentDelegation,
  detectQuestions,
  detectFileDiff,
  detectFileRead,
  detectSearch,
  detectImageGeneration,
  detectCodeBlock,
  detectWebFetch,
  detectCommand,
  detectRows,
];

/**
 * An empty `toolName` counts as given; only a missing one is looked for in the input.
 */
function nameOf(input: unknown, names: CallNames = {}): string {
  return names.toolName ?? getFirstString(input, ['toolName', 'name']) ?? '';
}

/** The first argument: `query=how to …`. */
function summarizeArguments(input: unknown): string | undefined {
  const given = readMember(input, 'arguments') ?? readMember(input, 'args') ?? input;
  if (!isRecord(given)) return undefined;
  // These two may hold the name of the tool itself when the input has no separate arguments, so
  // they are passed over.
  const first = Object.entries(given).find(([key]) => key !== 'name' && key !== 'toolName');
  if (!first) return undefined;
  const [key, value] = first;
  // Nested fields are redacted before the value becomes text, as they can't be told apart
  // afterwards. The key itself is checked below.
  const text = typeof value === 'string' ? value : stringifyJson(redactSensitiveFields(value));
  // 60 characters stay whole; of 100, the first 60 are shown with an ellipsis.
  const shown = text.length > 60 ? `${text.slice(0, 60)}…` : text;
  return `${key}=${isSensitiveKey(key) ? '[redacted]' : shown}`;
}

/** First and last line, counted from 1. */
function readLineRange(input: unknown): [number, number] | undefined {
  // Only the first of these names that is present is looked at. If its value isn't a pair of
  // numbers, offset and limit decide.
  const range = ['lineRange', 'line_range', 'range']
    .map(name => readMember(input, name))
    .find(value => value !== undefined);
  if (Array.isArray(range) && range.length === 2) {
    const [first, last] = range;
    if (typeof first === 'number' && typeof last === 'number') return [first, last];
  }
  const [offset, limit] = [getNumber(input, 'offset'), getNumber(input, 'limit')];
  if (offset === undefined || limit === undefined || limit <= 0) return undefined;
  return [offset + 1, offset + limit];
}

/**
 * A string stays as it is, the number 3 becomes `3`, and a record is shown by its first known
 * label or else by the start of its JSON. The caller drops empty texts.
 */
function describeResult(result: unknown): string {
  if (typeof result === 'string') return result;
  if (!isRecord(result)) return String(result);
  return getFirstString(result, KEYS.resultLabel) ?? stringifyJson(result).slice(0, 120);
}

/** Tools and providers call the same thing by many names. */
const KEYS = {
  path: ['path', 'filePath', 'file_path', 'absolutePath'],
  oldText: ['oldText', 'old_text', 'old_string', 'old_str', 'oldString'],
  newText: ['newText', 'new_text', 'new_string', 'new_str', 'newString'],
  patch: ['patch', 'diff', 'unified_diff'],
  url: ['url', 'uri', 'href'],
  method: ['method', 'httpMethod'],
  agentName: ['subagent_type', 'agent', 'agentName', 'agent_name', 'subagent'],
  task: ['prompt', 'task', 'description', 'instruction', 'query'],
  parentDelegation: ['parentDelegationId', 'parent_delegation_id', 'parent_id'],
  query: ['query', 'pattern', 'search', 'q'],
  resultLabel: ['path', 'file', 'name', 'title', 'text'],
  imagePrompt: ['prompt', 'description', 'query'],
  thumbnail: ['thumbnailUrl', 'thumbnail', 'url', 'imageUrl', 'preview'],
  model: ['model', 'modelId', 'model_name'],
  code: ['code', 'snippet', 'source'],
  language: ['language', 'lang', 'codeLanguage', 'syntax'],
  origin: ['origin', 'source_location', 'path'],
} as const;

/**
 * The order here is the order of the rows. It reads `KEYS` while the module loads and so must
 * stand below it.
 */
const ROW_KEYS = {
  Path: KEYS.path,
  Cwd: ['cwd', 'directory', 'workingDirectory'],
  Query: ['query', 'pattern', 'search'],
  Note: ['description', 'reason'],
};

const MAX_SEARCH_TOP_RESULTS = 5;
