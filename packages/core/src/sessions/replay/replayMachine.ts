/** Turns the records of a session into the updates that its clients saw live. */
import type { Part } from '../../engine/content/contentTypes.ts';
import { parseGoalStateRecordPayloadV2 } from '../../goals/goalState.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { readMember, readText } from '../../utils/json/members.ts';
import type { ChatRecord, HistoryGap, RecordedToolCall } from '../records/chatRecord.ts';
import type { SessionUpdate } from '../updates/sessionUpdate.ts';
import { extractTranscriptTodoPlan } from '../updates/todoPlans.ts';
import { stripBoundaryArtifactsFromRawOutput } from '../updates/toolResultContent.ts';
import {
  createTranscriptAttachmentReferenceUpdate,
  createTranscriptMessageUpdate,
  createTranscriptPlanUpdate,
  createTranscriptToolCallResultUpdate,
  createTranscriptToolCallStartUpdate,
  createTranscriptUsageUpdate,
} from '../updates/updateBuilders.ts';
import type { MetaOptions } from '../updates/updateMeta.ts';
import { projectGoalControlCommand } from './goalReplay.ts';
import { ReplayedCalls } from './replayedCalls.ts';
import { type ReplayPresentation, SafePresentation } from './replayPresentation.ts';
import {
  addToUsage,
  type CumulativeUsage,
  parseInitialState,
  type ReplaySnapshot,
  usageFromTaskExecution,
} from './replayState.ts';
import { projectTypedPrompt, stripGeneratedAttachmentTokens } from './userDisplay.ts';

/**
 * One update together with the record it came from. For a call that is closed at the end, that is
 * the record which made the call.
 */
export interface ReplayEmission {
  sourceRecordId: string;
  sourceTimestamp?: string;
  /** Its place among those of the same record. */
  emissionOrdinal: number;
  update: SessionUpdate;
}

/**
 * Goes to `onDiagnostic` beside the updates, not among them, and the replay carries on afterwards.
 */
export interface ReplayDiagnostic {
  code: 'missing_tool_result' | 'ambiguous_tool_call_correlation' | 'presentation_fallback';
  message: string;
  recordId: string;
}

export interface ReplayMachineOptions {
  /** Of the machine that has shown the page before. */
  initialState?: unknown;
  onDiagnostic?: (diagnostic: ReplayDiagnostic) => void;
  gaps?: readonly HistoryGap[];
  /** Calls that stay open at the end. */
  skipFinalizeCallIds?: ReadonlySet<string>;
  presentation?: ReplayPresentation;
}

export const MISSING_TRANSCRIPT_TOOL_RESULT_MESSAGE = 'This call has ended without a result.';

type Emit = (update: SessionUpdate) => ReplayEmission;
type Emissions = Generator<ReplayEmission, void, void>;

/**
 * Feed it the records in order through `projectRecord`, then call `finalize` unless more pages
 * follow, and take the `snapshot` last. The first two are generators: their state changes only
 * while the emissions are drawn, so each has to be read to its end before the next step. Open
 * calls, usage and goal carry over from record to record.
 */
export class DefaultTranscriptReplayMachine {
  private readonly options: ReplayMachineOptions;
  private readonly presentation: SafePresentation;
  private readonly calls: ReplayedCalls;
  /**
   * `addToUsage` adds to this object in place.
   */
  private readonly cumulativeUsage: CumulativeUsage;
  private readonly gapByChild = new Map<string, HistoryGap>();
  private goalState: ReplaySnapshot['goalState'];
  private goalCause: ReplaySnapshot['goalCause'];
  /** What the todo tool was given, by call. */
  private readonly todoArgs = new Map<string, unknown>();
  /**
   * Set by a goal record that showed a command, so that the slash command record after it doesn't
   * show the same one again. After `/goal paint` from the goal record, a typed `/goal paint` is
   * skipped and only its output is shown.
   */
  private hasToldGoalCommand = false;
  private finalized = false;

  constructor(options: ReplayMachineOptions = {}) {
    this.options = options;
    const state = parseInitialState(options.initialState);
    this.cumulativeUsage = state.cumulativeUsage;
    this.goalState = state.goalState;
    this.goalCause = state.goalCause;
    this.calls = new ReplayedCalls(state);
    this.presentation = new SafePresentation(options.presentation, (message, recordId) =>
      this.report('presentation_fallback', message, recordId),
    );
    for (const gap of options.gaps ?? []) {
      // If several gaps name the same child, the first one counts.
      if (!this.gapByChild.has(gap.childUuid)) this.gapByChild.set(gap.childUuid, gap);
    }
  }

  /**
   * A notice about a gap comes first, then what the record itself shows. A record that fits none
   * of the branches gives nothing more.
   */
  *projectRecord(record: ChatRecord): Emissions {
    const { uuid, timestamp, type, subtype, systemPayload } = record;
    let emissionOrdinal = 0;
    // The counter belongs to this one record, so ordinals begin at 0 for each and follow the order
    // in which updates are made.
    const emit: Emit = update => ({
      sourceRecordId: uuid,
      sourceTimestamp: timestamp,
      emissionOrdinal: emissionOrdinal++,
      update,
    });
    const meta: MetaOptions = { timestamp, sourceRecordIds: [uuid] };
    // Missing or blank text gives an empty list, so `yield*` emits nothing and no ordinal is used
    // up. Other text goes out untrimmed.
    const say = (
      role: 'user' | 'assistant',
      text: string | undefined,
      extra?: { source: string },
    ) =>
      text?.trim() ? [emit(createTranscriptMessageUpdate({ role, text, ...meta, extra }))] : [];

    const gap = this.gapByChild.get(uuid);
    if (gap) yield* say('assistant', this.presentation.formatGap(gap));
    if (type === 'assistant') return yield* this.projectAssistantRecord(record, emit, meta);
    if (type === 'tool_result') return yield* this.projectToolResult(record, emit, meta);
    // Has to come before the check for `user`, which would drop a user record with one of these
    // subtypes.
    if (subtype === 'notification' || subtype === 'cron') {
      return yield* say('assistant', readText(systemPayload, 'displayText'));
    }
    if (type === 'user') {
      // Of the user records only plain prompts and messages sent in mid-turn are shown.
      if (subtype && subtype !== 'mid_turn_user_message') return;
      yield* this.projectUserRecord(record, emit, meta);
      return;
    }
    if (subtype === 'slash_command') {
      const { typed = '', output } = readCommand(systemPayload);
      // The change of the goal has told it.
      const isTold = this.hasToldGoalCommand && typed.startsWith('/goal');
      // Reset whatever the command was, so the mark holds for one slash command at most.
      this.hasToldGoalCommand = false;
      if (!isTold) yield* say('user', typed);
      yield* say('assistant', output, { source: 'slash_command' });
    } else if (subtype === 'goal_state') {
      const command = this.takeGoalState(systemPayload);
      // A goal change without a command clears the mark too, so a typed command that follows is
      // shown.
      this.hasToldGoalCommand = command !== undefined;
      yield* say('user', command);
    }
  }

  /** Closes every call that has no result. */
  *finalize(): Emissions {
    if (this.finalized) return;
    // Set before the first emission, so a second call gives nothing even if the first was not read
    // to its end.
    this.finalized = true;
    const { skipFinalizeCallIds = new Set() } = this.options;
    let emissionOrdinal = 0;
    for (const call of this.calls.takeUnanswered(skipFinalizeCallIds)) {
      const { callId, toolName, sourceRecordId, sourceTimestamp } = call;
      const message = 'A transcript tool call has no persisted result.';
      this.report('missing_tool_result', message, sourceRecordId);
      // Clients know its plans only, and no card that could fail.
      if (toolName === ToolNames.TODO_WRITE) continue;
      yield {
        sourceRecordId,
        ...(sourceTimestamp && { sourceTimestamp }),
        emissionOrdinal: emissionOrdinal++,
        update: createTranscriptToolCallResultUpdate({
          toolName,
          callId,
          success: false,
          errorMessage: MISSING_TRANSCRIPT_TOOL_RESULT_MESSAGE,
          timestamp: sourceTimestamp,
          sourceRecordIds: [sourceRecordId],
        }),
      };
    }
  }

  /** For the machine that shows the next page. */
  snapshot(): ReplaySnapshot {
    // The usage is copied because this machine goes on adding to its own object. Goal fields are
    // left out while they are unset.
    const { goalState, goalCause, cumulativeUsage } = this;
    return {
      v: 1,
      ...this.calls.snapshot(),
      cumulativeUsage: { ...cumulativeUsage },
      ...(goalState && { goalState }),
      ...(goalCause && { goalCause }),
    };
  }

  // People

  private *projectUserRecord(record: ChatRecord, emit: Emit, meta: MetaOptions): Emissions {
    const { systemPayload } = record;
    const { displayText, parts } = projectTypedPrompt(record);
    // `??` falls back to the parts only when there is no `displayText`. An empty one counts as
    // given and shows no text.
    const text = stripGeneratedAttachmentTokens(displayText ?? joinTexts(parts), systemPayload);
    // Blank text ends nothing here: a prompt that consists of attachments alone still gets its
    // references below.
    if (text.trim()) yield emit(createTranscriptMessageUpdate({ role: 'user', text, ...meta }));
    yield* this.projectUserAttachmentReferences(systemPayload, emit, meta);
  }

  private *projectUserAttachmentReferences(
    payload: unknown,
    emit: Emit,
    meta: MetaOptions,
  ): Emissions {
    const references = readMember(payload, 'attachmentReferences');
    if (!Array.isArray(references)) return;
    for (const reference of references) {
      const update = createTranscriptAttachmentReferenceUpdate(reference, meta);
      // A reference that gives no update is passed over, and the others are still shown.
      if (update) yield emit(update);
    }
  }

  // The agent

  private *projectAssistantRecord(record: ChatRecord, emit: Emit, meta: MetaOptions): Emissions {
    const { uuid, timestamp, message, usageMetadata } = record;
    // Parts keep their order, and a part with both text and a call shows its text first.
    for (const { text, thought = false, functionCall } of message?.parts ?? []) {
      if (text) {
        yield emit(createTranscriptMessageUpdate({ role: 'assistant', thought, text, ...meta }));
      }
      if (!functionCall?.name) continue;
      const { name: toolName, id: rawCallId, args } = functionCall;
      // An empty id is treated like a missing one and replaced by one made from the record.
      // `createId` keeps cards apart when an id comes again: the second `call_0` becomes
      // `call_0:2`.
      const callId = this.calls.createId(rawCallId || `tarn-replay-tool:${uuid}`);
      this.calls.open({
        callId,
        ...(rawCallId && { rawCallId }),
        toolName,
        sourceRecordId: uuid,
        sourceTimestamp: timestamp,
      });
      if (toolName === ToolNames.TODO_WRITE) {
        // No card is started. The arguments wait here for the result, from which the plan is made.
        this.todoArgs.set(callId, args);
        continue;
      }
      const metadata = this.presentation.resolveToolMetadata(toolName, args, uuid);
      yield emit(
        createTranscriptToolCallStartUpdate({ toolName, callId, metadata, args, ...meta }),
      );
    }
    if (!isRecord(usageMetadata)) return;
    // Counts toward the total even if no update comes of it.
    addToUsage(this.cumulativeUsage, usageMetadata);
    const update = createTranscriptUsageUpdate(usageMetadata, meta);
    if (update) yield emit(update);
  }

  /**
   * Gives at most one update for a record. It takes the matching call out of the open ones and
   * answers under that call's id.
   */
  private *projectToolResult(record: ChatRecord, emit: Emit, meta: MetaOptions): Emissions {
    const { uuid, message, toolCallResult: result } = record;
    const parts = message?.parts ?? [];
    // The first function response names the tool. An empty name stands for none.
    const toolName = parts.find(part => part.functionResponse)?.functionResponse?.name ?? '';
    const rawCallId = extractToolResultCallId(record, result);
    // With an id the call is looked up by it. Without one, a call is taken only if it is the
    // single one that the result can belong to.
    const call = rawCallId ? this.calls.takeById(rawCallId) : this.calls.takeOnly(toolName);
    // A result that has an id but no open call is not reported. It gets a card of its own.
    if (!call && !rawCallId) {
      const message = 'A tool result could not be matched to exactly one pending tool call.';
      this.report('ambiguous_tool_call_correlation', message, uuid);
    }
    // The ending `:result` keeps this id apart from the one made for a call without an id.
    const callId =
      call?.callId ?? this.calls.createId(rawCallId || `tarn-replay-tool:${uuid}:result`);
    const name = call?.toolName ?? toolName;
    const { resultDisplay, status, error, artifacts } = result ?? {};
    // Must precede the plan, whose update is built with the running total and so includes what
    // this task has used.
    addToUsage(this.cumulativeUsage, usageFromTaskExecution(resultDisplay));
    if (name === ToolNames.TODO_WRITE) {
      // The call's own id is the key under which its arguments were kept.
      const plan = extractTranscriptTodoPlan(resultDisplay, this.todoArgs.get(callId));
      this.todoArgs.delete(callId);
      if (!plan) return;
      const { planId: todoPlanId, sessionWorkflow, todos } = plan;
      const options = { ...meta, todoPlanId, sessionWorkflow, planToolCallId: callId };
      yield emit(createTranscriptPlanUpdate(todos, this.cumulativeUsage, options));
      return;
    }
    // A result without a status counts as a success, as does one whose record holds no
    // `toolCallResult` at all.
    yield emit(
      createTranscriptToolCallResultUpdate({
        toolName: name,
        callId,
        success: !status || status === 'success',
        ...meta,
        contentPrefix: this.presentation.buildToolResultContentPrefix(resultDisplay, uuid),
        resultDisplay: stripBoundaryArtifactsFromRawOutput(resultDisplay),
        errorMessage: readText(error, 'message'),
        message: parts,
        artifacts: Array.isArray(artifacts) ? artifacts : [],
      }),
    );
  }

  /**
   * A payload that can't be parsed leaves the former goal as it was. Otherwise state and cause are
   * replaced together, even if the change stands for no command.
   */
  private takeGoalState(payload: unknown): string | undefined {
    const state = parseGoalStateRecordPayloadV2(payload);
    if (!state) return undefined;
    this.goalState = state.snapshot;
    this.goalCause = state.cause;
    return projectGoalControlCommand(state.cause, state.snapshot);
  }

  private report(code: ReplayDiagnostic['code'], message: string, recordId: string): void {
    this.options.onDiagnostic?.({ code, message, recordId });
  }
}

/**
 * The id in the recorded result goes before those in the message, of which the first that is not
 * empty is used.
 */
function extractToolResultCallId(
  { message }: Pick<ChatRecord, 'message'>,
  result: Pick<RecordedToolCall, 'callId'> | undefined,
): string | undefined {
  const callId = readText(result, 'callId');
  if (callId) return callId;
  return message?.parts?.find(part => part.functionResponse?.id)?.functionResponse?.id;
}

function joinTexts(parts: readonly Part[]): string {
  // Thoughts and parts without text are left out entirely, while an empty text still takes a line:
  // 'a', no text and 'b' give two lines, but 'a', '' and 'b' give three.
  return parts.flatMap(({ text, thought }) => (thought ? [] : (text ?? []))).join('\n');
}

/** The interface keeps what it showed: the command itself, and texts or calls of tools below it. */
function readCommand(payload: unknown): { typed?: string; output?: string } {
  const items = readMember(payload, 'outputHistoryItems');
  if (!Array.isArray(items)) return {};
  const isTyped = (item: unknown) => readText(item, 'type') === 'user';
  const typed = items.filter(isTyped).map(item => readText(item, 'text') ?? '');
  const output = items.flatMap(item => {
    const tools = readMember(item, 'tools');
    if (isTyped(item)) return [];
    // An item without tools gives its own text, and one with tools gives only their results.
    if (!Array.isArray(tools)) return readText(item, 'text') ?? [];
    return tools.flatMap(tool => readText(tool, 'resultDisplay') ?? []);
  });
  // Empty lists join to an empty text, for which `say` shows nothing.
  return { typed: typed.join('\n'), output: output.join('\n') };
}
