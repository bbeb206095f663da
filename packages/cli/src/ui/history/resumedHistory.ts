// Builds the conversation on the screen anew from the records of a session.
import type { Config } from '@tarn-code/core/config/config';
import { summarizeThought } from '@tarn-code/core/engine/client/answerReader';
import type { Part } from '@tarn-code/core/engine/content/contentTypes';
import { stripSystemReminderBlocks } from '@tarn-code/core/engine/content/systemReminderTags';
import { describeAtCommand } from '@tarn-code/core/engine/mentions/atCommandDisplay';
import { isGoalStateCause, isGoalStatus } from '@tarn-code/core/goals/goalState';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type {
  ChatRecord,
  HistoryGap,
  ResumedSessionData,
} from '@tarn-code/core/sessions/records/chatRecord';
import { opensTurn } from '@tarn-code/core/sessions/records/recordKinds';
import {
  projectTypedPrompt,
  stripGeneratedAttachmentTokens,
} from '@tarn-code/core/sessions/replay/userDisplay';
import {
  closeToolCall,
  type ToolCallReference,
} from '@tarn-code/core/sessions/resume/branchPoints';
import { listRewindPoints } from '@tarn-code/core/sessions/resume/rewindPoints';
import { describeInvocation } from '@tarn-code/core/tools/base/describeBehindName';
import { getToolDisplayName } from '@tarn-code/core/tools/base/toolNames';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { t } from '../../i18n/translate.ts';
import { coalesceFindingsHistoryItems } from '../components/toolGroups/findingsCoalescing.ts';
import { describeArguments, describeRefusedArguments } from './describeArguments.ts';
import { describeGoalChange } from './goalStatus.ts';
import type { HistoryItem, HistoryItemContent, ToolCallDisplay } from './historyItem.ts';
import { isHistoryItemVisibleAfterRestore, restoreHistoryItem } from './restoreHistoryItem.ts';
import { readCompression } from './storedCompression.ts';

/**
 * Nothing but the registry is needed, so a caller can pass a plain object with that one method.
 */
type ResumeConfig = Pick<Config, 'getToolRegistry'>;

/** The entries with their ids, which begin behind `baseTime`. */
export function buildResumedHistoryItems(
  session: Pick<ResumedSessionData, 'conversation' | 'historyGaps'>,
  config: ResumeConfig,
  baseTime = Date.now(),
): HistoryItem[] {
  // Ids are given last, by the place in the finished list: a `baseTime` of 100 makes 101, 102,
  // 103. They must rise, because `HistoryStore.addItem` takes the id of the last entry plus one
  // for the next.
  const items = convertToHistoryItems(session.conversation, config, session.historyGaps);
  // There may be 100,000, so none is copied for its id.
  return items.map((item, index) => Object.assign(item, { id: baseTime + index + 1 }));
}

export function convertToHistoryItems(
  { messages }: Pick<ResumedSessionData['conversation'], 'messages'>,
  config: ResumeConfig,
  historyGaps?: readonly HistoryGap[],
): readonly HistoryItemContent[] {
  // Gaps and prompt ids are both looked up by the uuid of a record, so they are indexed once
  // before the single pass over the messages.
  const gaps = indexGapsByChild(historyGaps);
  const conversion = new Conversion(config, indexPromptIds(messages));
  for (const record of messages) {
    const gap = gaps.get(record.uuid);
    // Added before the record is converted, so the warning stands in front of it, with its time.
    // It also appears when the record itself leaves no entry.
    if (gap) conversion.add({ type: 'warning', text: formatHistoryGapNotice(gap) }, record);
    conversion.convert(record);
  }
  // Findings can be compared only now, since results are filled into their rows during the pass.
  return coalesceFindingsHistoryItems(conversion.finish());
}

/** Old transcripts tell the id of a prompt only with the model's answer, and without it there is no way back. */
function indexPromptIds(messages: readonly ChatRecord[]): ReadonlyMap<string, string> {
  const points = listRewindPoints(messages, messages.at(-1)?.sessionId ?? '');
  return new Map(
    points.flatMap(({ recordId, promptId }) => (promptId ? [[recordId, promptId]] : [])),
  );
}

/**
 * Collects the entries of one conversation. Records must come in their recorded order, because a
 * result looks for a call that was converted earlier, and a prompt takes the mentions read before
 * it. One instance serves one conversation.
 */
class Conversion {
  readonly #config: ResumeConfig;
  readonly #promptIds: ReadonlyMap<string, string>;
  readonly #items: HistoryItemContent[] = [];
  /** The calls that have no result yet, and where each of them is shown. */
  readonly #open: Array<ToolCallReference & { row: ToolRow }> = [];
  /**
   * What the mentions of a prompt have read is recorded before it, but was shown below it. It also stays
   * in the transcript when the prompt was taken back.
   */
  #mentions: HistoryItemContent | undefined;
  /**
   * Counts on over the whole conversation, also for mentions that are dropped later, so the
   * made-up call ids do not repeat.
   */
  #mentionCount = 0;

  constructor(config: ResumeConfig, promptIds: ReadonlyMap<string, string>) {
    this.#config = config;
    this.#promptIds = promptIds;
  }

  /**
   * The item is spread last, so a time of its own wins over that of the record; stored command
   * output keeps the time at which it was shown. The copy is shallow, and `#fillRow` depends on
   * that: the rows in `tools` stay the same objects.
   */
  add(item: HistoryItemContent, { timestamp }: Pick<ChatRecord, 'timestamp'>): void {
    this.#items.push({ timestamp: new Date(timestamp), ...item });
  }

  /** A command is recorded when it has ended, behind the changes of the goal that it has made. */
  #moveBeforeGoalRows(): void {
    // Takes the last entry off and puts it back among the goal rows at the end, behind those that
    // are older. With goal rows at 10 and 20 and a command of 15, one row is older, so the command
    // lands between them. At equal times it goes first, and without goal rows it returns to the
    // end.
    const typed = this.#items.pop();
    if (!typed) return;
    const place = this.#items.findLastIndex(({ type }) => type !== 'goal_state') + 1;
    const isOlder = (item: HistoryItemContent) => getTime(item) < getTime(typed);
    const older = this.#items.slice(place).filter(isOlder).length;
    this.#items.splice(place + older, 0, typed);
  }

  /**
   * Whatever is none of the first three kinds is read as a system record, where an unknown subtype
   * leaves no entry.
   */
  convert(record: ChatRecord): void {
    if (record.type === 'user') this.#convertUser(record);
    else if (record.type === 'assistant') this.#convertAssistant(record);
    else if (record.type === 'tool_result') this.#fillRow(record);
    else this.#convertSystem(record);
  }

  finish(): readonly HistoryItemContent[] {
    return this.#items;
  }

  #convertUser(record: ChatRecord): void {
    // Some providers use the same ids in each turn.
    if (opensTurn(record)) this.#open.length = 0;
    const { subtype, systemPayload } = record;
    // This and the notifications below return early, so mentions that wait for the next prompt
    // stay untouched.
    if (subtype === 'goal_runtime') return;
    if (subtype === 'notification' || subtype === 'cron') {
      const text = readText(systemPayload, 'displayText');
      if (text) this.add({ type: 'notification', text }, record);
      return;
    }
    const text =
      subtype === 'mid_turn_user_message'
        ? readText(systemPayload, 'displayText')
        : readPrompt(record);
    // A blank prompt leaves no entry, but the waiting mentions are still cleared below.
    if (text?.trim()) {
      const typed = stripGeneratedAttachmentTokens(text, systemPayload);
      const promptId = record.promptId ?? this.#promptIds.get(record.uuid);
      this.add({ type: 'user', text: typed, ...(promptId && { promptId }) }, record);
    }
    // Pushed directly, as the entry already has the time of its own record. It stands below the
    // prompt although it is older.
    if (this.#mentions && text?.includes('@')) this.#items.push(this.#mentions);
    this.#mentions = undefined;
  }

  #convertAssistant(record: ChatRecord): void {
    const parts = record.message?.parts ?? [];
    // Thoughts are gathered before the answer, so they are shown above it wherever they stood
    // among the parts.
    const thought = joinTexts(parts.filter(part => part.thought)).trim();
    const answer = joinTexts(parts.filter(part => !part.thought));
    if (thought) this.add({ type: 'vururi_thought', ...readThought(thought) }, record);
    // Before a call, some models write nothing but line breaks.
    if (answer.trim()) this.add({ type: 'vururi', text: answer }, record);

    const calls = extractFunctionCalls(parts);
    if (calls.length === 0) return;
    const tools = calls.map(
      (call): ToolRow => ({
        callId: call.id,
        ...describeCall(call, this.#config),
        // Unless a result follows.
        status: 'Canceled',
        args: call.args,
      }),
    );
    // The group is shown before any result is known. Its rows are also held in `#open`, so a later
    // result changes the entry in place.
    this.add({ type: 'tool_group', tools }, record);
    for (const [index, row] of tools.entries()) {
      // The recorded name is kept here, since `row.name` may be the display name of the tool,
      // which a response does not carry.
      this.#open.push({ id: row.callId, name: calls[index]?.name ?? row.name, row });
    }
  }

  #fillRow({ message, toolCallResult }: ChatRecord): void {
    const responses = (message?.parts ?? []).flatMap(part => part.functionResponse ?? []);
    // Without a response in the message, the callId of the result is the only hint to the call;
    // without either, nothing is filled.
    const references: ToolCallReference[] =
      responses.length > 0 ? responses : toolCallResult ? [{ id: toolCallResult.callId }] : [];
    for (const response of references) {
      // `closeToolCall` takes the matching call out of `#open` but does not hand it over, so the
      // row is found by comparing with a copy. If one, two and three are open and "two" is
      // answered, two is the one missing afterwards.
      const before = [...this.#open];
      if (!closeToolCall(this.#open, response)) continue;
      const row = before.find(call => !this.#open.includes(call))?.row;
      if (!row) continue;
      row.status = toolCallResult ? RESULT_STATUS[toolCallResult.status] : 'Success';
      // A failed call without a display shows its error message. If both are missing, the row
      // stays without a result.
      const display = toolCallResult?.resultDisplay ?? toolCallResult?.error?.message;
      if (display !== undefined) row.resultDisplay = display;
    }
  }

  #convertSystem(record: ChatRecord): void {
    const { subtype, systemPayload } = record;
    if (subtype === 'slash_command') {
      const stored = readMember(systemPayload, 'outputHistoryItems');
      // The payload is unchecked data: anything but a list counts as empty, and each value has to
      // pass `restoreHistoryItem`.
      for (const value of Array.isArray(stored) ? stored : []) {
        const item = restoreHistoryItem(value);
        if (item && isHistoryItemVisibleAfterRestore(item)) this.add(item, record);
        if (item?.type === 'user') this.#moveBeforeGoalRows();
      }
    } else if (subtype === 'at_command') {
      const tools = describeAtCommand(systemPayload, () => `at-command-${++this.#mentionCount}`);
      const mentions = {
        type: 'tool_group',
        tools,
        timestamp: new Date(record.timestamp),
      } as const;
      // No prompt follows where a file could not be read.
      if (readText(systemPayload, 'status') === 'error') this.#items.push(mentions);
      else this.#mentions = mentions;
    } else if (subtype === 'chat_compression') {
      const compression = readCompression(readMember(systemPayload, 'info'));
      // A conversation that was saved begins with such a record, too, and nothing was left out of it.
      const hasShortened = compression?.originalTokenCount !== 0;
      // An unreadable record passes the token check, as undefined is not 0, so `compression` has
      // to be tested as well.
      if (compression && hasShortened) this.add({ type: 'compression', compression }, record);
    } else if (subtype === 'goal_state') {
      const cause = readMember(systemPayload, 'cause');
      if (!isGoalStateCause(cause)) return;
      const goal = readMember(readMember(systemPayload, 'snapshot'), 'goal');
      const [status, objective, lastReason] = ['status', 'objective', 'lastReason'].map(name =>
        readText(goal, name),
      );
      // Members without a value are left out instead of being passed as undefined, and a status
      // that is not known is dropped. The change may still be one that is not shown.
      const item = describeGoalChange(cause, {
        ...(isGoalStatus(status) && { status }),
        ...(objective && { objective }),
        ...(lastReason && { lastReason }),
      });
      if (item) this.add(item, record);
    }
  }
}

/**
 * An entry without a time counts as older than all others.
 */
function getTime({ timestamp }: HistoryItemContent): number {
  return timestamp ? new Date(timestamp).getTime() : 0;
}

/** While the list is built its results are still coming. */
type ToolRow = { -readonly [Member in keyof ToolCallDisplay]: ToolCallDisplay[Member] };

/**
 * Transcripts write "cancelled", the screen's status is "Canceled".
 */
const RESULT_STATUS = { success: 'Success', error: 'Error', cancelled: 'Canceled' } as const;

function readPrompt(record: ChatRecord): string {
  const { displayText, parts } = projectTypedPrompt(record);
  return displayText ?? stripSystemReminderBlocks(joinTexts(parts)).trim();
}

/** A thought that begins with its subject was shown without the marks around it. */
function readThought(text: string): { text: string; subject?: string } {
  if (!text.startsWith('**')) return { text };
  const { subject, description } = summarizeThought(text);
  return { text: description.trimEnd(), ...(subject && { subject }) };
}

function joinTexts(parts: readonly Part[]): string {
  return parts.map(part => part.text ?? '').join('');
}

export interface ExtractedCall {
  id: string;
  name: string;
  args: Record<string, unknown>;
}

/**
 * The number counts calls, not parts, so the first call is `call-0` even behind a thought and a
 * text. It starts anew with each answer, so such ids are not unique in a conversation.
 */
export function extractFunctionCalls(parts: readonly Part[] | undefined): ExtractedCall[] {
  return (parts ?? [])
    .flatMap(part => part.functionCall ?? [])
    .map(({ id, name, args }, index) => ({
      id: id || `call-${index}`,
      name: name || 'unknown',
      args: args ?? {},
    }));
}

function describeCall(
  { name, args }: ExtractedCall,
  config: ResumeConfig,
): Pick<ToolCallDisplay, 'name' | 'description' | 'renderOutputAsMarkdown'> {
  // The server of a tool may not be connected, or not exist any more.
  const tool = config.getToolRegistry()?.getTool(name);
  // Worked out before the `try`, so that a refused call keeps the way its output is drawn.
  const isMarkdown = tool?.isOutputMarkdown && { renderOutputAsMarkdown: true };
  try {
    const description = tool ? describeInvocation(tool.build(args)) : describeArguments(args);
    return { name: tool?.displayName ?? getToolDisplayName(name), description, ...isMarkdown };
  } catch (error) {
    // A newer version of the tool may refuse what an older one took.
    logger.debug(`${name} does not describe an old call:`, getErrorMessage(error));
    return {
      name: tool?.displayName ?? getToolDisplayName(name),
      description: describeRefusedArguments(args),
      ...isMarkdown,
    };
  }
}

export function formatHistoryGapNotice(_gap: HistoryGap): string {
  return t(
    '⚠️ History gap: earlier conversation was lost before this point (storage interruption) and could not be recovered.',
  );
}

export function indexGapsByChild(
  gaps: readonly HistoryGap[] | undefined,
): ReadonlyMap<string, HistoryGap> {
  // If two gaps name the same child, the later one stays.
  return new Map((gaps ?? []).map(gap => [gap.childUuid, gap]));
}

/**
 * Being a constant, it exists only once the module has loaded; `describeCall` may use it further
 * up because nothing is converted during loading.
 */
const logger = createDebugLogger('RESUMED_HISTORY');
