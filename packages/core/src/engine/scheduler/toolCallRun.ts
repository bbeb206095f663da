/*
 * Takes one scheduled call through pre-tool hooks, a renewed judgement if its places have moved,
 * the invocation guard, the execution and the post-tool hooks, and turns what happened into one
 * response. A refusal, a question for the user or an abort noticed on the way ends the run before
 * onStart is told. After the start, the execution is sorted into failure or success, and each way
 * builds its own response. The call's entry is shared throughout: its span takes failures, its
 * hook contexts go into the response, and its duration is written here.
 */
import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { Config } from '../../config/config.ts';
import { toPermissionMode } from '../../hooks/hookTypes.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { ToolCallVerdict } from '../../permissions/toolCallGate.ts';
import { getInvocationContext, promptIdContext } from '../../runtime/asyncContexts.ts';
import { hideUsedKeys } from '../../secrets/usedKeys.ts';
import { StructuredToolError, type ToolInvocation } from '../../tools/base/toolBase.ts';
import {
  type ToolCallResponseInfo,
  ToolErrorType,
  type ToolExecutionStatus,
  type ToolResult,
  type ToolResultDisplay,
} from '../../tools/base/toolTypes.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import {
  associateWithFinalizer,
  isToolResultBoundaryDiagnosticsEnabled,
  observeToolResultBoundary,
  toolResultBoundaryArtifact,
  toolResultPartDiagnosticValues,
} from '../content/resultBoundaryDiagnostics.ts';
import { maybePersistLargeToolResult } from './batchResults.ts';
import type { CallEntry } from './callEntry.ts';
import { decideCall, type JudgedCall } from './callVerdict.ts';
import { getRunningArguments } from './invocationBuilding.ts';
import { evaluateToolInvocationGuard } from './invocationGuard.ts';
import { readPlaces } from './laterJudgement.ts';
import { appendContextToToolResponse, serializeToolResponse } from './postToolBatch.ts';
import { judgeByHooks } from './preToolUse.ts';
import { getResponseTextLength } from './responseBudget.ts';
import type { CompletedToolCall, ScheduledToolCall } from './toolCallRecords.ts';
import { type Execution, executeInvocation, getExecutionLimits } from './toolExecution.ts';
import { safelyFirePostToolUseFailureHook, type ToolHookOutput } from './toolHooks.ts';
import {
  convertToFunctionErrorResponse,
  convertToFunctionResponse,
  createErrorResponse,
  createNotStartedToolErrorResponse,
  producerInputDropsStructuredContent,
} from './toolResponses.ts';
import { bridgeToolResultImages, type FullTurnQuestion } from './toolResultImages.ts';
import {
  setToolSpanFailure,
  type ToolFailureKind,
  type ToolSpans,
  withHookSpan,
} from './toolSpans.ts';

export interface RunContext {
  config: Config;
  spans: ToolSpans;
  signal: AbortSignal;
  /** Told right before the tool starts, with the invocation that really runs. */
  onStart: (invocation: ToolInvocation) => void;
  onOutput: (output: ToolResultDisplay) => void;
  onToolResultFullTurnModel?: FullTurnQuestion;
}

/**
 * Asking is no end of the call: the tool has not started then, and the verdict comes with the
 * invocation it was made for, which may differ from the scheduled one.
 */
export type RunResult =
  | { kind: 'finished'; status: CompletedToolCall['status']; response: ToolCallResponseInfo }
  /** A hook wants the user to see the call first. */
  | { kind: 'ask'; verdict: Extract<ToolCallVerdict, { kind: 'ask' }>; invocation: ToolInvocation };

export const CANCELLED_MESSAGE = 'Tool call cancelled by user.';

/** Takes one scheduled call from its hooks to its response. */
export async function runToolCall(
  entry: CallEntry,
  call: ScheduledToolCall,
  context: RunContext,
): Promise<RunResult> {
  const { config, spans, signal } = context;
  const { request, tool } = call;
  // Checked before the hooks, so that none of them runs for a call that is cancelled already.
  if (signal.aborted) return cancelledBeforeStart(call);

  // One id for the whole run: the hooks before and after the tool get the same one and can match
  // their events by it.
  const toolUseId = randomUUID();
  const hooked = await judgeByHooks(config, spans, entry, call, toolUseId, signal);
  // From here on only this invocation counts. The one in the scheduled call may have been replaced
  // by a hook, and running that would ignore the change.
  const { verdict, invocation } = await judgeMovedCall(config, entry, call, hooked, signal);
  if (verdict.kind === 'refuse') return refused(entry, call, verdict);
  if (verdict.kind === 'ask') return { kind: 'ask', verdict, invocation };

  // The guard comes last, so it sees the arguments that would really run and is not asked about
  // calls that were refused or need the user.
  const denial = await askGuard(config, call, invocation, signal);
  // The signal may have been aborted while the guard was thinking. It is looked at before the
  // denial, so such a call ends as cancelled and not as denied.
  if (signal.aborted) return cancelledBeforeStart(call);
  if (denial) {
    const errorType = ToolErrorType.EXECUTION_DENIED;
    const failureKind = 'invocation_guard_denied';
    return refused(entry, call, { kind: 'refuse', message: denial, errorType, failureKind });
  }

  invocation.setTextRoom?.(entry.textRoom);
  context.onStart(invocation);
  const limits = getExecutionLimits(tool.kind);
  // The contexts are outermost, so both the span and the tool run inside them. The execution
  // reports a tool's error as a value, which is why no catch is needed around it.
  const execution = await inCallContexts(config, request, () =>
    withExecutionSpan(spans, entry, invocation, () =>
      executeInvocation(invocation, signal, context.onOutput, limits),
    ),
  );
  // The hooks after the tool must be told of the invocation that ran, so it takes the place of the
  // scheduled one.
  const hookedCall = { ...call, invocation, toolUseId };
  const failure = describeFailure(execution);
  const finished = failure
    ? await finishFailure(entry, hookedCall, execution, failure, context)
    : await finishSuccess(entry, hookedCall, resultOf(execution), context);
  // Done after failures too, since a tool that failed may still have worked on these files.
  activateSkills(config, invocation);
  return finished;
}

/** The verdict was about other files when a link on the way leads elsewhere by now. */
async function judgeMovedCall(
  config: Config,
  entry: CallEntry,
  { request, tool, invocation }: ScheduledToolCall,
  judged: JudgedCall,
  signal: AbortSignal,
): Promise<JudgedCall> {
  // What a hook has changed was judged just now.
  if (judged.verdict.kind !== 'run' || judged.invocation !== invocation) return judged;
  // Compared by content, because the places are read anew here and would not be the same objects.
  // Equal places keep the earlier verdict.
  if (isDeepStrictEqual(readPlaces(invocation), entry.judgedPlaces)) return judged;
  // Must come before the new decision, or that could rest on paths resolved before the link moved.
  config.getWorkspaceContext().clearPathCache();
  return decideCall(config, tool, request, invocation, signal);
}

interface HookedToolCall extends ScheduledToolCall {
  toolUseId: string;
}

async function finishSuccess(
  entry: CallEntry,
  call: HookedToolCall,
  result: ToolResult,
  context: RunContext,
): Promise<RunResult> {
  // The hooks are asked first because their texts and artifacts become part of the response below.
  const output = await firePostToolUse(call, result, context);
  if (output?.shouldStopExecution()) {
    // Only the span is marked as failed. The call itself still ends as a success, and the reason
    // reaches the model through the hook texts.
    setToolSpanFailure(entry.span, 'post_hook_stopped', output.getEffectiveReason());
  }
  const response = await buildResponse(call, result, context);
  const { callNote } = call.invocation;
  // The order is the one the model reads: the note of the invocation, what was gathered on the
  // entry, then the hooks after the tool. A blank line separates them.
  const contexts = [
    ...(callNote ? [callNote] : []),
    ...entry.hookContexts,
    ...readHookTexts(output),
  ];
  const artifacts = [...(result.artifacts ?? []), ...(output?.getArtifacts?.() ?? [])];
  const amended = appendContextToToolResponse(response, contexts.join('\n\n'));
  if (isToolResultBoundaryDiagnosticsEnabled()) {
    // Associated with the amended parts, as those are what is returned, not the ones from before
    // the contexts were added.
    associateWithFinalizer(amended.responseParts);
  }
  return {
    kind: 'finished',
    status: 'success',
    response: { ...amended, ...(artifacts.length > 0 && { artifacts }) },
  };
}

/** The user's display keeps the whole text; only what the model gets is bounded. */
async function buildResponse(
  { request, tool }: ScheduledToolCall,
  result: ToolResult,
  { config, signal, onToolResultFullTurnModel }: RunContext,
): Promise<ToolCallResponseInfo> {
  const { callId, name, prompt_id: promptId } = request;
  const { llmContent } = result;
  // Runs before the conversion, because the response parts are made from the saved content and not
  // from the original.
  const saved = await maybePersistLargeToolResult(config, callId, tool, llmContent, promptId);
  const files = [...(result.persistedOutputFiles ?? []), ...(saved.persistedOutputFiles ?? [])];
  if (isToolResultBoundaryDiagnosticsEnabled()) {
    observeToolResultBoundary({
      stage: 'producer',
      sessionId: config.getSessionId(),
      promptId,
      toolCallId: callId,
      toolName: name,
      mutated: saved.content !== llmContent || producerInputDropsStructuredContent(llmContent),
      artifacts: [toolResultBoundaryArtifact(files, undefined)],
      // A function, so the values need not be worked out unless the observer asks for them.
      values: () => toolResultPartDiagnosticValues(llmContent),
    });
  }
  // The callback below adds to this same array while images are bridged, so it may be read only
  // after that await.
  const notices = result.pdfVisionBridgeNotice ? [result.pdfVisionBridgeNotice] : [];
  const responseParts = await bridgeToolResultImages(
    config,
    convertToFunctionResponse(name, callId, saved.content),
    signal,
    onToolResultFullTurnModel,
    notice => notices.push(notice),
  );
  // The user has to know which pictures went to another model.
  config.warnings.push(...notices);
  // The length is taken from the final parts, after saving and bridging, so it fits what is really
  // sent and not what the tool returned.
  return {
    callId,
    responseParts,
    resultDisplay: result.returnDisplay,
    executionStatus: 'completed',
    contentLength: getResponseTextLength(responseParts),
    ...(files.length > 0 && { persistedOutputFiles: files }),
    ...(notices.length > 0 && { visionBridgeNotice: notices.join('\n') }),
  };
}

interface Failure {
  message: string;
  type?: ToolErrorType;
  status: ToolExecutionStatus;
  kind: ToolFailureKind;
}

/**
 * Undefined means success. An interrupt is looked at first, as it counts as cancelled even if the
 * tool handed in a result with an error. A status of completed is not enough for success: a result
 * that carries an error is a failure as well.
 */
function describeFailure(execution: Execution): Failure | undefined {
  if (execution.status === 'interrupted') {
    return { message: CANCELLED_MESSAGE, status: 'interrupted', kind: 'cancelled' };
  }
  if (execution.status === 'failed') {
    const { error } = execution;
    const type = error instanceof StructuredToolError ? error.type : ToolErrorType.EXECUTION_FAILED;
    // Results were filtered by executeInvocation already, but a thrown error arrives as it was, so
    // its message is filtered here.
    const message = hideUsedKeys(getErrorMessage(error));
    return { message, type, status: 'failed', kind: 'tool_exception' };
  }
  const { error } = execution.result;
  if (!error) return undefined;
  // A timeout gets this far because its result carries an error. It ends with status timed_out and
  // kind timeout, where a completed run with an error gives failed and tool_error.
  const isTimeout = execution.status === 'timed_out';
  return {
    message: error.message,
    type: error.type ?? ToolErrorType.EXECUTION_FAILED,
    status: isTimeout ? 'timed_out' : 'failed',
    kind: isTimeout ? 'timeout' : 'tool_error',
  };
}

async function finishFailure(
  entry: CallEntry,
  call: HookedToolCall,
  execution: Execution,
  failure: Failure,
  { config, spans }: RunContext,
): Promise<RunResult> {
  const { request, tool, invocation, toolUseId } = call;
  // Marked before the hooks run, so the span holds the tool's own failure whatever they answer.
  setToolSpanFailure(entry.span, failure.kind, failure.message);
  const isInterrupt = failure.status === 'interrupted';
  const hooks = config.getHookSystem();
  let texts: string[] = [];
  if (hooks?.hasHooksForEvent('PostToolUseFailure')) {
    const output = await withHookSpan(
      spans,
      { hookEvent: 'PostToolUseFailure', toolName: request.name, toolUseId, isInterrupt },
      () =>
        safelyFirePostToolUseFailureHook(hooks, {
          toolUseId,
          toolName: request.name,
          toolInput: getRunningArguments(invocation),
          error: failure.message,
          isInterrupt,
          permissionMode: toPermissionMode(config.getApprovalMode()),
          callId: request.callId,
        }),
    );
    // An answer with hookError means that the hook itself broke. It has no texts to read, and the
    // model is not told of it.
    texts = output && !('hookError' in output) ? readHookTexts(output) : [];
  }
  const response = createErrorResponse(request, failure.message, failure.type, failure.status);
  // Without a result, as when the grace time ran out, the plain error response from above stands
  // unchanged.
  const interrupted = execution.status === 'interrupted' ? execution.result : undefined;
  if (interrupted) {
    // What the tool had done by then is worth knowing, for the model and for the user.
    const { name, callId, prompt_id: promptId } = request;
    // The tool's own error message goes first; its content is used only when there is none.
    const said = interrupted.error?.message ?? interrupted.llmContent;
    const saved = await maybePersistLargeToolResult(config, callId, tool, said, promptId);
    const parts = convertToFunctionErrorResponse(name, callId, saved.content, failure.message);
    const files = [
      ...(interrupted.persistedOutputFiles ?? []),
      ...(saved.persistedOutputFiles ?? []),
    ];
    if (files.length > 0) response.persistedOutputFiles = files;
    response.responseParts = parts;
    response.contentLength = getResponseTextLength(parts);
    // An empty display falls back to the failure message as well, so the user does not get a blank
    // one.
    response.resultDisplay = interrupted.returnDisplay || failure.message;
  }
  return {
    kind: 'finished',
    status: isInterrupt ? 'cancelled' : 'error',
    response: appendContextToToolResponse(response, [...entry.hookContexts, ...texts].join('\n\n')),
  };
}

async function firePostToolUse(
  { request, invocation, toolUseId }: HookedToolCall,
  result: ToolResult,
  { config, spans, signal }: RunContext,
): Promise<ToolHookOutput | undefined> {
  // Without hooks for this event the response is not even serialized. The hooks otherwise get the
  // tool's whole content, from before large results are saved and images bridged.
  const hooks = config.getHookSystem();
  if (!hooks?.firePostToolUseEvent || !hooks.hasHooksForEvent('PostToolUse')) return undefined;
  const { name, callId } = request;
  const toolResponse = serializeToolResponse({
    callId,
    responseParts: convertToFunctionResponse(name, callId, result.llmContent),
    resultDisplay: result.returnDisplay,
    executionStatus: 'completed',
  });
  try {
    // The await matters: a bare return would let a rejection pass this catch, and a broken hook
    // would then make a finished call fail.
    return await withHookSpan(
      spans,
      { hookEvent: 'PostToolUse', toolName: name, toolUseId },
      async () =>
        hooks.firePostToolUseEvent?.(
          name,
          getRunningArguments(invocation),
          toolResponse,
          toolUseId,
          toPermissionMode(config.getApprovalMode()),
          signal,
          callId,
        ),
    );
  } catch (error) {
    log.warn(`PostToolUse hooks failed for ${name}:`, error);
    return undefined;
  }
}

/** The tool has run, so a hook can stop nothing any more. The model reads what it has to say. */
function readHookTexts(output: ToolHookOutput | undefined): string[] {
  if (!output) return [];
  const { blocked, reason } = output.getBlockingError();
  const stop = output.shouldStopExecution() ? output.getEffectiveReason() : undefined;
  const texts = [output.getAdditionalContext(), blocked ? reason : undefined, stop];
  // A hook that blocks and stops with the same reason is heard once: no context, "Run the tests"
  // and "Run the tests" become one text. Empty strings are dropped too, so they leave no stray
  // blank lines.
  return [...new Set(texts.filter(text => text !== undefined))].filter(Boolean);
}

/**
 * Gives the reason of a denial, or undefined when there is no guard or it allows the call.
 */
async function askGuard(
  config: Config,
  { request }: ScheduledToolCall,
  invocation: ToolInvocation,
  signal: AbortSignal,
): Promise<string | undefined> {
  const guard = config.getToolInvocationGuard();
  if (!guard) return undefined;
  const decision = await evaluateToolInvocationGuard(guard, {
    signal,
    callId: request.callId,
    toolName: request.name,
    args: getRunningArguments(invocation),
    invocationContext: getInvocationContext(),
    promptId: request.prompt_id,
    workingDirectory: config.getTargetDir(),
  });
  return decision.allowed ? undefined : decision.reason;
}

async function withExecutionSpan(
  spans: ToolSpans,
  entry: CallEntry,
  invocation: ToolInvocation,
  execute: () => Promise<Execution>,
): Promise<Execution> {
  const { span: toolSpan, request } = entry;
  const args = getRunningArguments(invocation);
  const span = spans.startToolExecutionSpan(toolSpan, { tool_name: request.name, args });
  const startedAt = performance.now();
  // It never fails: what a tool throws is part of the execution.
  const execution = await spans.runInToolSpanContext(span, execute);
  // Covers the tool alone, without hooks or guard, in whole milliseconds: 12.6 becomes 13. It is
  // set for failed and interrupted runs too.
  entry.durationMs = Math.round(performance.now() - startedAt);
  // A failed execution has no result, and an interrupted one may lack it, hence the optional reads
  // below.
  const result = 'result' in execution ? execution.result : undefined;
  const success = execution.status === 'completed' && !result?.error;
  spans.endToolExecutionSpan(span, toolSpan, { success, result: result?.llmContent });
  return execution;
}

function inCallContexts<Result>(
  config: Config,
  request: ScheduledToolCall['request'],
  run: () => Promise<Result>,
): Promise<Result> {
  // The prompt id surrounds the run in both cases; the goal context is added only if there is a
  // goal runtime.
  const goals = config.getGoalRuntime();
  return promptIdContext.run(request.prompt_id, () =>
    goals ? goals.runInRequestGoalContext(request, run) : run(),
  );
}

function activateSkills(config: Config, invocation: ToolInvocation): void {
  // The call has its response by now, so an error here is logged and must not replace it.
  try {
    const paths = invocation.toolLocations().map(location => location.path);
    if (paths.length > 0) config.getSkillManager()?.matchAndActivateByPaths(paths);
  } catch (error) {
    log.warn('Could not look for skills that fit the files of a call:', error);
  }
}

function cancelledBeforeStart({ request }: ScheduledToolCall): RunResult {
  const response = createErrorResponse(request, CANCELLED_MESSAGE, undefined, 'not_started');
  return { kind: 'finished', status: 'cancelled', response };
}

function refused(
  entry: CallEntry,
  { request }: ScheduledToolCall,
  { message, errorType, failureKind }: Extract<ToolCallVerdict, { kind: 'refuse' }>,
): RunResult {
  setToolSpanFailure(entry.span, failureKind, message);
  const response = createNotStartedToolErrorResponse(request, message, errorType);
  return { kind: 'finished', status: 'error', response };
}

function resultOf(execution: Execution): ToolResult {
  // describeFailure has sorted out the failures before this is called. The check narrows the type
  // and stops loudly if a status without a result ever gets through.
  if ('result' in execution && execution.result) return execution.result;
  throw new Error(`A tool ended ${execution.status}, without a result.`);
}

const log = createDebugLogger('TOOL_SCHEDULER');
