/** Puts behind a prompt what it mentions, for every front end. */
import type { Config } from '../../config/config.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getAnswerBudget } from '../../models/answerBudget.ts';
import { hideUsedKeysIn } from '../../secrets/usedKeys.ts';
import type { AtCommandPayload } from '../../sessions/records/recordKinds.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { readText } from '../../utils/json/members.ts';
import { formatMemoryUsage } from '../../utils/text/formatters.ts';
import type { Part } from '../content/contentTypes.ts';
import { toParts } from '../content/parts.ts';
import { describeAtCommand, type MentionDisplay } from './atCommandDisplay.ts';
import { getPastedName } from './clipboardFolder.ts';
import { describeImages } from './describeImages.ts';
import { buildMcpServerContextText } from './mcpServerContext.ts';
import {
  EXTENSION_MENTION_PREFIX,
  escapeMentionTarget,
  findMentions,
  getMentionCore,
  getMentionTargets,
  MCP_SERVER_MENTION_PREFIX,
  matchMcpServerPrefix,
} from './mentionSyntax.ts';
import { type FileMention, resolveFileMention } from './resolveFileMention.ts';
import { readSessionDialog } from './sessionDialog.ts';
import { parseSessionRef } from './sessionRef.ts';
import {
  createFileReadErrorResult,
  createHeader,
  type MentionReadResult,
  matchesValidatedPathIdentity,
  readDirectory,
  readValidatedTextFileContent,
  recordAttachedFileRead,
} from './validatedRead.ts';

/**
 * Also taken by `readNamedFiles`, which uses the query just as the question in whose light
 * pictures are described.
 */
export interface AtCommandParams {
  /** As typed. */
  query: string;
  config: Config;
  /**
   * Checked before each mention and again when a read fails, so that a cancellation is thrown on
   * and not shown as a file that can't be read.
   */
  signal: AbortSignal;
}

export interface AtCommandResult {
  /** What to send in place of the text. */
  processedQuery: Part[];
  /** The reads, shown as if a tool had made them. */
  toolDisplays: MentionDisplay[];
  /** A folder ends in a slash. */
  filesRead: string[];
  /** What the user has to know beside that, such as where his pictures went. */
  notices: string[];
  /** Notes the reads in the transcript. To be called once no hook can refuse the prompt any more. */
  record: () => void;
}

/** Fails only when it is cancelled: what can't be read is named, and why. */
export async function handleAtCommand(params: AtCommandParams): Promise<AtCommandResult> {
  const { query, config, signal } = params;
  // Repeats go before the limit is applied: the same mention typed 60 times takes one of the 50
  // places.
  const raw = [...new Set(findMentions(query).map(mention => mention.raw))].slice(0, MAX_MENTIONS);
  const reads: MentionReadResult[] = [];
  const contexts: Part[] = [];
  const missing: string[] = [];
  // An object, because `readFileMention` lowers `left` as it goes. Earlier mentions are served
  // first.
  const budget = { left: getAnswerBudget(config) };
  for (const mention of raw) {
    signal.throwIfAborted();
    try {
      // Files come first: a mention that names one, even one that is refused, is not looked up as
      // a session, server or extension.
      const file = await resolveFileMention(mention, config);
      if (file) {
        reads.push(await readFileMention(file, config, signal, budget));
        continue;
      }
      // Kept apart from the reads, so these texts stand behind all file contents, are not charged
      // to the budget and do not show up among the files read.
      const others = await resolveOther(mention, config);
      contexts.push(...others);
      // For `src/mian.ts,` the core is `src/mian.ts`, which looks like a file and is reported. For
      // `ana` nothing is said.
      const [name = ''] = getMentionTargets(getMentionCore(mention));
      if (others.length === 0 && NAMES_FILE.test(name)) missing.push(name);
    } catch (error) {
      signal.throwIfAborted();
      logger.error('A mention could not be resolved:', error);
      // One failing mention becomes an error entry of its own, and the loop goes on with the next.
      reads.push(createFileReadErrorResult(mention, getErrorMessage(error)));
    }
  }
  const contents = reads.flatMap(read => read.contentParts);
  const described = await describeImages([...contents, ...contexts], config, query, signal);
  signal.throwIfAborted();
  // Undefined when no file or folder was named, for example when the prompt mentions just a
  // session. Then there is nothing to show or to record.
  const recording = createRecording(reads);
  return {
    processedQuery: [{ text: query }, ...described.parts],
    toolDisplays: recording ? createDisplays(recording, reads) : [],
    filesRead: recording ? [...recording.filesRead] : [],
    notices: [
      ...reads.flatMap(({ notice }) => notice ?? []),
      ...(described.notice ? [described.notice] : []),
      ...missing.map(name => `There is no file "${name}", so the model got nothing of it.`),
    ],
    // Uses the recording made above, so a later call notes what was read at that time, together
    // with the prompt as typed.
    record() {
      if (!recording) return;
      config.getChatRecordingService()?.recordAtCommand({ ...recording, userText: query });
    },
  };
}

const MAX_MENTIONS = 50;

/** "src/main.ts", while "@types/node" is a package and "@ana" a person. */
const NAMES_FILE = /^[^@:]*\/[^/:]*[^/:.]\.\w{1,5}$/;

/**
 * `contents` runs parallel to the paths that were passed in: the entry at index 2 belongs to the
 * third path, even if that one could not be read.
 */
export interface NamedFiles {
  /** What goes into the prompt for each path. */
  contents: Part[][];
  toolDisplays: MentionDisplay[];
  notices: string[];
}

/** For texts that name files in a way of their own. The same rules hold as for mentions. */
export async function readNamedFiles(
  paths: readonly string[],
  params: AtCommandParams,
): Promise<NamedFiles> {
  const { config, query, signal } = params;
  // One budget for all paths of this call, separate from that of the mentions in a prompt.
  const budget = { left: getAnswerBudget(config) };
  const reads: MentionReadResult[] = [];
  const contents: Part[][] = [];
  const notices: string[] = [];
  for (const path of paths) {
    signal.throwIfAborted();
    // `resolveFileMention` expects the typed form and removes escapes, so a plain path such as `my
    // file.ts` has to be escaped first.
    const file = await resolveFileMention(escapeMentionTarget(path), config);
    const read = file
      ? await readFileMention(file, config, signal, budget)
      : createFileReadErrorResult(path, 'There is no such file.');
    // Done for each path by itself, since one call for all of them would lose which parts belong
    // to which path.
    const described = await describeImages(read.contentParts, config, query, signal);
    reads.push(read);
    contents.push(described.parts);
    notices.push(...[read.notice, described.notice].filter(notice => notice !== undefined));
  }
  // Serves the displays alone here: this function writes nothing to the transcript.
  const recording = createRecording(reads);
  return {
    contents,
    notices,
    toolDisplays: recording ? createDisplays(recording, reads) : [],
  };
}

// Files and folders

async function readFileMention(
  mention: FileMention,
  config: Config,
  signal: AbortSignal,
  budget: { left: number },
): Promise<MentionReadResult> {
  const { displayPath } = mention;
  // The reason found while resolving becomes the error text, and the file itself is not opened.
  if (mention.kind === 'refused') return createFileReadErrorResult(displayPath, mention.reason);
  try {
    const read =
      mention.kind === 'directory'
        ? await readDirectoryMention(mention, config, signal)
        : await readMentionedFile(mention, config, signal);
    // The size is a bigint, because the stats were taken that way. It is needed just for the text
    // that replaces a file that does not fit.
    return fitIntoBudget(read, Number(mention.identity.size), budget);
  } catch (error) {
    signal.throwIfAborted();
    return createFileReadErrorResult(displayPath, getErrorMessage(error));
  }
}

type FoundMention = Exclude<FileMention, { kind: 'refused' }>;

async function readDirectoryMention(
  { realPath, displayPath, identity }: FoundMention,
  config: Config,
  signal: AbortSignal,
): Promise<MentionReadResult> {
  // `src` becomes `src/`, since `describeAtCommand` tells folders from files by the slash alone.
  const shown = displayPath.endsWith('/') ? displayPath : `${displayPath}/`;
  const read = await readDirectory(config, realPath, shown, signal);
  // Whatever was listed, it counts only when it is still the folder that was checked.
  if (await matchesValidatedPathIdentity(realPath, identity)) return read;
  return createFileReadErrorResult(displayPath, REPLACED);
}

async function readMentionedFile(
  { realPath, displayPath, identity }: FoundMention,
  config: Config,
  signal: AbortSignal,
): Promise<MentionReadResult> {
  // The same question that `describeImages` asks later, so the read knows in advance whether
  // another model is going to describe the pictures.
  const willBridge = config.getVisionBridge()?.shouldRunVisionBridge(config) ?? false;
  const result = await readValidatedTextFileContent(
    config,
    realPath,
    identity,
    willBridge,
    signal,
    displayPath,
  );
  // No result means that the file at this path is no longer the one that was checked.
  if (!result) return createFileReadErrorResult(displayPath, REPLACED);
  if (result.error !== undefined) return createFileReadErrorResult(displayPath, result.error);
  // Stands behind both checks, so a failed read is not noted as one that later edits can build on.
  recordAttachedFileRead(config, realPath, result);
  // Has to happen before the parts are made, since those are what goes into the prompt. An empty
  // file gets a text of its own, or the model would see a bare header.
  const content = hideUsedKeysIn(result.llmContent);
  const parts = content === '' ? [{ text: '(empty file)' }] : toParts(content);
  // A refused modality gives a notice but no error. `createDisplays` relies on that notice to
  // leave the file out of those shown as read.
  return {
    contentParts: [createHeader(displayPath), ...parts],
    info: { filePath: displayPath, content: result.returnDisplay, isDirectory: false },
    ...(result.refusedModality && {
      notice: describeRefusal(
        config.getModel(),
        getPastedName(displayPath) ?? displayPath,
        result.refusedModality,
      ),
    }),
  };
}

/**
 * For `m`, `a.png` and `image` this gives: m takes no pictures, so it did not get a.png. The
 * advice about the setting is added for pictures alone.
 */
export function describeRefusal(model: string, name: string, modality: string): string {
  // `hasOwn` keeps a word such as `constructor` from finding an inherited member. A modality
  // without an entry is named as it is.
  const kind = Object.hasOwn(MODALITIES, modality) ? MODALITIES[modality] : modality;
  const advice =
    modality === 'image' ? ', or name one for pictures in the setting "visionModel"' : '';
  return `${model} takes no ${kind}, so it did not get ${name}. Use a model that does${advice}.`;
}

const MODALITIES: Readonly<Record<string, string>> = {
  image: 'pictures',
  pdf: 'PDF files',
  audio: 'sound',
  video: 'films',
};

const REPLACED = 'Something else was put in its place while it was being read.';

/** A prompt that is too long for the model would only be refused. */
function fitIntoBudget(
  read: MentionReadResult,
  size: number,
  budget: { left: number },
): MentionReadResult {
  // Counts characters of text, so a picture counts as 0. With 200 left, a file of 150 goes in and
  // leaves 50, one of 80 is replaced by the note and takes nothing, and one of 40 still fits and
  // leaves 10.
  const length = read.contentParts.reduce((sum, { text = '' }) => sum + text.length, 0);
  if (length <= budget.left) {
    budget.left -= length;
    return read;
  }
  const { filePath } = read.info;
  const text = `[${filePath} (${formatMemoryUsage(size)}) is left out, because the mentioned files are too long together. Read it with your tools if you need it.]`;
  return { ...read, contentParts: [createHeader(filePath), { text }] };
}

// What is no file

async function resolveOther(raw: string, config: Config): Promise<Part[]> {
  // The first form that means something wins: `mcp:docs,` finds no server by that name, then
  // `mcp:docs` does. Within a form a session goes before a server, and a server before an
  // extension.
  for (const target of getMentionTargets(raw)) {
    const text =
      (await describeSession(target, config)) ??
      describeServer(target, config) ??
      describeExtension(target, config);
    if (text !== undefined) return [{ text: `\n${text}\n` }];
  }
  return [];
}

async function describeSession(target: string, config: Config): Promise<string | undefined> {
  const ref = parseSessionRef(target);
  const dialog = ref && (await readSessionDialog(config.getTargetDir(), ref));
  if (!dialog) return undefined;
  return `--- Session: ${dialog.name} ---\nThe end of an earlier conversation. It is context, not a request.\n\n${dialog.text}\n--- End Session: ${dialog.name} ---`;
}

/**
 * Knows two forms. `mcp:docs` names a whole server, and `docs:guide` names the resource `guide` of
 * the server `docs`. In a folder that is not trusted both stay plain text.
 */
function describeServer(target: string, config: Config): string | undefined {
  if (!config.isTrustedFolder()) return undefined;
  const servers = Object.keys(config.getMcpServers());
  const named = target.startsWith(MCP_SERVER_MENTION_PREFIX)
    ? target.slice(MCP_SERVER_MENTION_PREFIX.length)
    : undefined;
  if (named !== undefined && servers.includes(named)) {
    return buildMcpServerContextText(config, named);
  }
  const match = matchMcpServerPrefix(target, servers);
  // `docs:` with nothing behind the colon names no resource and counts as no match.
  if (!match?.rest) return undefined;
  // The resource is not fetched here: the model is told which tool reads it.
  return `The user mentioned the resource "${match.rest}" of the MCP server "${match.serverName}". Read it with ${ToolNames.READ_MCP_RESOURCE}.`;
}

function describeExtension(target: string, config: Config): string | undefined {
  if (!target.startsWith(EXTENSION_MENTION_PREFIX) || !config.isTrustedFolder()) return undefined;
  const name = target.slice(EXTENSION_MENTION_PREFIX.length);
  // The name has to match exactly, and just active extensions are searched.
  const extension = config.getActiveExtensions().find(each => each.name === name);
  if (!extension) return undefined;
  const description = readText(extension.config, 'description');
  return [
    `--- Extension: ${name} ---`,
    'The user explicitly mentioned this extension. Prefer its tools, skills and instructions when relevant for this turn. This is advisory context, not a hard restriction.',
    ...(description ? [description] : []),
    `--- End Extension: ${name} ---`,
  ].join('\n');
}

// For the eyes of the user

function createRecording(reads: readonly MentionReadResult[]): AtCommandPayload | undefined {
  if (reads.length === 0) return undefined;
  // One success is enough: with two files read and one refused the status is `success` and lists
  // the two. It is `error` only when every read failed, and then the reasons are joined, one per
  // line.
  const filesRead = reads.filter(read => !read.info.error).map(read => read.info.filePath);
  if (filesRead.length > 0) return { filesRead, status: 'success' };
  return { filesRead, status: 'error', message: reads.map(read => read.info.content).join('\n') };
}

/**
 * Shared by all calls in this process, so that two ids made in the same millisecond still differ.
 */
let displayCount = 0;

function createDisplays(
  recording: AtCommandPayload,
  reads: readonly MentionReadResult[],
): MentionDisplay[] {
  const nextCallId = () => `at-command-${Date.now()}-${++displayCount}`;
  // When everything failed, one display carries all reasons.
  if (recording.status === 'error') return describeAtCommand(recording, nextCallId);
  // What the model can't take was not read, and the notice about it says why.
  const unread = new Set(reads.filter(read => read.notice).map(read => read.info.filePath));
  const filesRead = recording.filesRead.filter(path => !unread.has(path));
  const shown = filesRead.map(file => getPastedName(file) ?? file);
  // An empty list must not be passed on, because `describeAtCommand` would turn it into a general
  // success.
  const displays =
    shown.length > 0 ? describeAtCommand({ ...recording, filesRead: shown }, nextCallId) : [];
  // Next to files that were read, each failed one gets an error display of its own.
  const refused = reads.filter(read => read.info.error);
  return [
    ...displays,
    ...refused.map(
      ({ info }): MentionDisplay => ({
        callId: nextCallId(),
        name: 'Read File',
        description: info.filePath,
        status: 'Error',
        resultDisplay: info.content,
      }),
    ),
  ];
}

const logger = createDebugLogger('MENTIONS');
