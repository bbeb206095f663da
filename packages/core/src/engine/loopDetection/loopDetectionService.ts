import { createHash } from 'node:crypto';
import type { SessionValues } from '../../config/values.ts';
import { UNCHANGED_FILE } from '../../files/fileReadCache.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { BackgroundShellRegistry } from '../../shell/background/backgroundShellRegistry.ts';
import { LoopDetectedEvent, type LoopType } from '../../telemetry/events/toolEvents.ts';
import { logLoopDetected } from '../../telemetry/loggers.ts';
import { reportSafely } from '../../telemetry/reportSafely.ts';
import type { TelemetryConfig } from '../../telemetry/telemetryConfig.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import type { ThoughtSummary } from '../client/turnEvents.ts';
import type { Part } from '../content/contentTypes.ts';
import { stripPersistenceEnvelope } from '../prompts/persistedOutputStub.ts';
import { isGitOverviewInspectionCommand } from './gitOverviewCommands.ts';
import { RepeatedTextDetector } from './repeatedText.ts';
import { GLOBAL_DUPLICATE_THRESHOLD, getToolCallRepeatKey } from './repeatedToolCalls.ts';
import { isOverToolCallCap } from './toolCallCap.ts';

export type LoopDetectionHost = TelemetryConfig &
  Pick<SessionValues, 'getSkipLoopDetection'> & {
    getMaxToolCallsPerTurn(): number;
    isMaxToolCallsPerTurnExplicit(): boolean;
    getBackgroundShellRegistry(): Pick<BackgroundShellRegistry, 'getAll'> | undefined;
  };

export interface WatchedToolCall {
  name: string;
  args: Record<string, unknown>;
}

/**
 * Watches the work on one prompt for signs that the model is stuck. Each entry point answers true
 * when the turn has to end; `getLastLoopType` then tells why.
 */
export class LoopDetectionService {
  private readonly config: LoopDetectionHost;
  private promptId = '';
  private state = createTurnState();
  private lastLoopType: LoopType | undefined;

  constructor(config: LoopDetectionHost) {
    this.config = config;
  }

  /** Starts afresh with each prompt. */
  reset(promptId: string): void {
    this.promptId = promptId;
    this.state = createTurnState();
    this.lastLoopType = undefined;
  }

  getLastLoopType(): LoopType | undefined {
    return this.lastLoopType;
  }

  addToolCall(call: WatchedToolCall, callId?: string): boolean {
    const key = getToolCallRepeatKey(call.name, call.args);
    if (callId) this.state.requestByCallId.set(callId, { name: call.name, key });
    this.trackToolCall(call);
    // Every check keeps counts of its own, so each one has to see each call.
    const found = [
      this.checkToolCallLoop(call, key),
      this.checkShellCommandStagnation(call),
      this.checkGlobalDuplicate(key),
      this.checkTurnToolCallCap(),
      !this.config.getSkipLoopDetection() &&
        [
          this.checkReadFileLoop(),
          this.checkActionStagnation(),
          this.checkAlternatingPattern(key),
        ].includes(true),
    ];
    return found.includes(true);
  }

  /** A whole thought: equal pieces of one are normal. */
  addThought(thought: ThoughtSummary): boolean {
    if (this.config.getSkipLoopDetection()) return false;
    this.trackThought(thought);
    return this.checkRepetitiveThoughts();
  }

  /** Text of the answer, as it streams in. */
  addText(text: string): boolean {
    if (this.config.getSkipLoopDetection() || !this.state.text.push(text)) return false;
    logger.debug(`The model repeats itself: ${JSON.stringify(this.state.text.lastExcerpt)}`);
    return this.report('repetitive_content');
  }

  /** The next answer begins: what it says is not the end of the last one. */
  startAnswer(): void {
    this.state.text = new RepeatedTextDetector();
  }

  /** What a call has returned: the same question may have another answer each time. */
  addToolResult(callId: string, responseParts: readonly Part[]): void {
    const { requestByCallId, resultTracking } = this.state;
    const call = requestByCallId.get(callId);
    requestByCallId.delete(callId);
    if (!call || !STATEFUL_READ_TOOLS.has(call.name)) return;
    const text = LoopDetectionService.extractResultText(responseParts);
    if (text === undefined) return;
    const tracking = resultTracking.get(call.key) ?? createResultTracking();
    // Every other read gives the text again, in case that the model can't see it any more.
    const saysUnchanged = tracking.lastResult !== undefined && text.includes(UNCHANGED_FILE);
    const fingerprint = saysUnchanged
      ? tracking.lastResult
      : createHash('sha256').update(text).digest('base64url');
    const isUnchanged = tracking.lastResult === fingerprint;
    resultTracking.set(call.key, {
      resultsObserved: tracking.resultsObserved + 1,
      unchangedStreak: isUnchanged ? tracking.unchangedStreak + 1 : 0,
      lastResult: fingerprint,
    });
  }

  checkToolCallLoop(call: WatchedToolCall, key: string): boolean {
    const { state } = this;
    const { name } = call;
    if (key !== state.lastToolCallKey) {
      if (state.lastToolCallKey) state.resultTracking.delete(state.lastToolCallKey);
      state.resultTracking.delete(key);
      state.lastToolCallKey = key;
      state.toolCallRepetitionCount = 1;
      return false;
    }
    state.toolCallRepetitionCount++;
    if (state.toolCallRepetitionCount < CONSECUTIVE_CALL_THRESHOLD) return false;

    // How often it may ask again is limited like that of all calls.
    if (this.isWaiting(call)) return false;
    const tracking = STATEFUL_READ_TOOLS.has(name) ? state.resultTracking.get(key) : undefined;
    const expected = state.toolCallRepetitionCount - 1;
    if (
      tracking &&
      tracking.resultsObserved >= expected &&
      tracking.unchangedStreak < expected - 1
    ) {
      state.toolCallRepetitionCount = 1;
      state.resultTracking.delete(key);
      return false;
    }
    return this.report('consecutive_identical_tool_calls');
  }

  /** The same answer again is what one gets while something is not ready yet. */
  private isWaiting({ name, args }: WatchedToolCall): boolean {
    if (!STATEFUL_READ_TOOLS.has(name)) return false;
    if (name === ToolNames.SHELL && /\bsleep\s+\d/.test(String(args['command']))) return true;
    const running = this.config
      .getBackgroundShellRegistry()
      ?.getAll()
      .filter(({ status }) => status === 'running');
    // Its files have its id in their names.
    const asked = JSON.stringify(args);
    return running?.some(({ shellId }) => asked.includes(shellId)) ?? false;
  }

  checkShellCommandStagnation(call: WatchedToolCall): boolean {
    const { state } = this;
    const key = getInspectionKey(call);
    const isSame = key !== undefined && key === state.lastShellInspectionKey;
    state.shellInspectionStreak = isSame ? state.shellInspectionStreak + 1 : 1;
    state.lastShellInspectionKey = key;
    const isStuck = isSame && state.shellInspectionStreak >= SHELL_STAGNATION_THRESHOLD;
    return isStuck && this.report('shell_command_stagnation');
  }

  trackToolCall({ name }: WatchedToolCall): void {
    const { state } = this;
    state.recentToolNames = [...state.recentToolNames, name].slice(-READ_WINDOW);
    state.hasSeenNonReadTool ||= !READ_LIKE_TOOLS.has(name);
    state.sameNameStreak = name === state.lastSeenToolName ? state.sameNameStreak + 1 : 1;
    state.lastSeenToolName = name;
  }

  /** A turn that has only read so far explores, and may. */
  checkReadFileLoop(): boolean {
    const { hasSeenNonReadTool, recentToolNames } = this.state;
    if (!hasSeenNonReadTool) return false;
    const reads = recentToolNames.filter(name => READ_LIKE_TOOLS.has(name)).length;
    return reads >= READ_THRESHOLD && this.report('read_file_loop');
  }

  checkActionStagnation(): boolean {
    return this.state.sameNameStreak >= SAME_NAME_THRESHOLD && this.report('action_stagnation');
  }

  checkGlobalDuplicate(key: string): boolean {
    const { state } = this;
    const count = (state.globalToolCallCounts.get(key) ?? 0) + 1;
    state.globalToolCallCounts.set(key, count);
    state.maxRepeats = Math.max(state.maxRepeats, count);
    return count >= GLOBAL_DUPLICATE_THRESHOLD && this.report('global_tool_call_duplicate');
  }

  checkAlternatingPattern(key: string): boolean {
    const size = 2 * ALTERNATION_CYCLES;
    const keys = [...this.state.recentToolCallKeys, key].slice(-size);
    this.state.recentToolCallKeys = keys;
    if (keys.length < size || keys[0] === keys[1]) return false;
    const alternates = keys.every((each, index) => each === keys[index % 2]);
    return alternates && this.report('alternating_tool_call_pattern');
  }

  checkTurnToolCallCap(): boolean {
    const { config, state } = this;
    state.turnToolCallTotal++;
    const isOver = isOverToolCallCap(
      { total: state.turnToolCallTotal, maxRepeats: state.maxRepeats },
      config.getMaxToolCallsPerTurn(),
      config.isMaxToolCallsPerTurnExplicit(),
    );
    return isOver && this.report('turn_tool_call_cap');
  }

  trackThought({ subject, description }: ThoughtSummary): void {
    const start = description.trim().toLowerCase().slice(0, THOUGHT_LENGTH);
    const signature = `${subject.trim().toLowerCase()}|${start}`;
    this.state.thoughtHistory = [...this.state.thoughtHistory, signature].slice(-KEPT_THOUGHTS);
  }

  checkRepetitiveThoughts(): boolean {
    const recent = this.state.thoughtHistory.slice(-THOUGHT_REPEAT_THRESHOLD);
    const isRepeated =
      recent.length === THOUGHT_REPEAT_THRESHOLD && recent.every(each => each === recent[0]);
    return isRepeated && this.report('repetitive_thoughts');
  }

  /** Equal outputs give equal texts, also when they were saved to different files. */
  static extractResultText(responseParts: readonly Part[]): string | undefined {
    const texts = responseParts.flatMap(({ functionResponse }) =>
      functionResponse ? [JSON.stringify(functionResponse.response, normalizeValue)] : [],
    );
    return texts.length > 0 ? texts.join('\n') : undefined;
  }

  /** Also for guards that live elsewhere. */
  report(type: LoopType): true {
    this.lastLoopType = type;
    const event = new LoopDetectedEvent(type, this.promptId);
    reportSafely(() => logLoopDetected(this.config, event));
    return true;
  }
}

const CONSECUTIVE_CALL_THRESHOLD = 5;
const SHELL_STAGNATION_THRESHOLD = 5;
const ALTERNATION_CYCLES = 6;
const THOUGHT_REPEAT_THRESHOLD = 3;
const KEPT_THOUGHTS = 10;
const THOUGHT_LENGTH = 200;
// Lower ones stop honest work: a review reads hundreds of files after its first command, and a new
// project is written in one answer. Equal calls have guards of their own.
const READ_WINDOW = 300;
const READ_THRESHOLD = 290;
const SAME_NAME_THRESHOLD = 400;

const READ_LIKE_TOOLS: ReadonlySet<string> = new Set([
  ToolNames.READ_FILE,
  ToolNames.LIST_DIRECTORY,
  ToolNames.GLOB,
  ToolNames.GREP_SEARCH,
]);

/** Asking them the same again can be waiting for something. */
const STATEFUL_READ_TOOLS: ReadonlySet<string> = new Set([
  ...READ_LIKE_TOOLS,
  ToolNames.SHELL,
  ToolNames.TASK_LIST,
  ToolNames.LIST_AGENTS,
  ToolNames.CRON_LIST,
  ToolNames.WEB_FETCH,
  ToolNames.LSP,
]);

interface ResultTracking {
  resultsObserved: number;
  /** How many results in a row were equal to the one before them. */
  unchangedStreak: number;
  lastResult: string | undefined;
}

function createResultTracking(): ResultTracking {
  return { resultsObserved: 0, unchangedStreak: 0, lastResult: undefined };
}

/** What is known of the work on one prompt. */
interface TurnState {
  lastToolCallKey: string | undefined;
  toolCallRepetitionCount: number;
  resultTracking: Map<string, ResultTracking>;
  requestByCallId: Map<string, { name: string; key: string }>;
  lastShellInspectionKey: string | undefined;
  shellInspectionStreak: number;
  text: RepeatedTextDetector;
  thoughtHistory: string[];
  recentToolNames: string[];
  hasSeenNonReadTool: boolean;
  lastSeenToolName: string | undefined;
  sameNameStreak: number;
  globalToolCallCounts: Map<string, number>;
  /** Of the most frequent call. */
  maxRepeats: number;
  recentToolCallKeys: string[];
  turnToolCallTotal: number;
}

function createTurnState(): TurnState {
  return {
    lastToolCallKey: undefined,
    toolCallRepetitionCount: 0,
    resultTracking: new Map(),
    requestByCallId: new Map(),
    lastShellInspectionKey: undefined,
    shellInspectionStreak: 0,
    text: new RepeatedTextDetector(),
    thoughtHistory: [],
    recentToolNames: [],
    hasSeenNonReadTool: false,
    lastSeenToolName: undefined,
    sameNameStreak: 0,
    globalToolCallCounts: new Map(),
    maxRepeats: 0,
    recentToolCallKeys: [],
    turnToolCallTotal: 0,
  };
}

/** The description that models add differs from call to call, the command doesn't. */
function getInspectionKey({ name, args }: WatchedToolCall): string | undefined {
  const { command, directory } = args;
  if (name !== ToolNames.SHELL || typeof command !== 'string') return undefined;
  if (!isGitOverviewInspectionCommand(command)) return undefined;
  return JSON.stringify([command.trim().replace(/\s+/g, ' '), directory]);
}

function normalizeValue(_key: string, value: unknown): unknown {
  return typeof value === 'string' ? stripPersistenceEnvelope(value) : value;
}

const logger = createDebugLogger('LOOP_DETECTION');
