import { isDeepStrictEqual } from 'node:util';
import { ApprovalMode } from '../../config/approvalMode.ts';
import type { Config } from '../../config/config.ts';
import {
  checkHasEditorType,
  EDITOR_DISPLAY_NAMES,
  type EditorType,
} from '../../ide/externalEditors.ts';
import { isModifiableDeclarativeTool, modifyWithEditor } from '../../ide/modifyWithEditor.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import {
  formatDenialStateLog,
  isApproveOutcome,
  recordFallbackApprove,
} from '../../permissions/autoMode/denialTracking.ts';
import { keepChatRules } from '../../permissions/chatRules.ts';
import { listRulesToKeep, persistPermissionOutcome } from '../../permissions/persistApproval.ts';
import {
  type ToolCallAnswer,
  validatePlanModeShellApproval,
} from '../../permissions/planModeShell.ts';
import {
  decideToolCall,
  judgeToolCall,
  type ToolCallVerdict,
} from '../../permissions/toolCallGate.ts';
import { worksForChat } from '../../sessions/worksForChat.ts';
import type { ToolInvocation } from '../../tools/base/toolBase.ts';
import {
  type EditConfirmationDetails,
  ToolConfirmationOutcome,
  ToolErrorType,
} from '../../tools/base/toolTypes.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { createPatchSmart } from '../../utils/text/smartPatch.ts';
import { REFUSED_CALL, REFUSED_WITH_REASON } from '../content/parts.ts';
import { noteTypedPrompt } from '../conversation/typedPrompts.ts';
import type { Question } from './callEntry.ts';
import {
  buildInvocation,
  getRunningArguments,
  restoreHiddenArguments,
} from './invocationBuilding.ts';
import type { WaitingToolCall } from './toolCallRecords.ts';

export interface ConfirmationContext {
  config: Config;
  signal: AbortSignal;
  getPreferredEditor: () => EditorType | undefined;
  onEditorClose: () => void;
  onEditorOpen?: () => void;
}

export type ConfirmationResult =
  | { kind: 'run'; invocation: ToolInvocation }
  /** `reason` is what the user said about it. */
  | { kind: 'cancel'; message?: string; reason?: string }
  | Extract<ToolCallVerdict, { kind: 'refuse' }>
  /** The user has to look again, perhaps at another proposal. */
  | { kind: 'ask'; question: Question; invocation: ToolInvocation };

/** Works out what the user's answer means for the call, and does what goes with it. */
export async function handleConfirmationResponse(
  call: WaitingToolCall,
  question: Question,
  given: ToolCallAnswer,
  context: ConfirmationContext,
): Promise<ConfirmationResult> {
  const restored = withHiddenKeys(call, given);
  const { outcome, payload } = await checkPlanModeAnswer(call, question, restored, context);
  if (outcome === ToolConfirmationOutcome.Cancel) {
    await tellTool(question, { outcome, payload }, context.config);
    const message = payload?.cancelMessage;
    // An approval can come too late, and is then none.
    const { isSkipped, isUnanswered } = given.payload ?? {};
    if (given.outcome !== outcome || isSkipped) return { kind: 'cancel', message };
    if (message && !isUnanswered) noteTypedPrompt(context.config, message);
    const words = isUnanswered ? message : describeRefusal(question, message);
    return { kind: 'cancel', message: words, reason: message };
  }
  if (outcome === ToolConfirmationOutcome.ModifyWithEditor) {
    return editProposal(call, question, context);
  }
  const accepted = await applyChanges(call, question, { outcome, payload }, context);
  if (accepted.kind !== 'ask') return accepted;

  const { config, signal } = context;
  // While the question was open, the mode may have changed, or a rule that forbids the call was written.
  const refusal = await findRefusal(call, accepted.invocation, config, signal);
  if (refusal) return refusal;
  await tellTool(accepted.question, { outcome, payload }, config);
  await keepRules(accepted.question, { outcome, payload }, config);
  // Before the mode may change: the counters are those of mode `auto`.
  if (question.details.autoModeFallback) recordAutoModeFallbackResolution(config, outcome);
  if (outcome === ToolConfirmationOutcome.ProceedOnceAndSwitchToDefault) {
    config.setApprovalMode(ApprovalMode.DEFAULT);
  }
  await tellOfOwnWords(call, accepted.invocation, signal);
  return { kind: 'run', invocation: accepted.invocation };
}

function withHiddenKeys({ invocation }: WaitingToolCall, answer: ToolCallAnswer): ToolCallAnswer {
  const { payload } = answer;
  if (!payload?.updatedInput) return answer;
  const updatedInput = restoreHiddenArguments(payload.updatedInput, invocation);
  return { ...answer, payload: { ...payload, updatedInput } };
}

/** The model goes on from what it believes to have written, so it has to hear what the user made of it. */
async function tellOfOwnWords(
  { tool, request }: WaitingToolCall,
  invocation: ToolInvocation,
  signal: AbortSignal,
): Promise<void> {
  const isAsProposed = isDeepStrictEqual(request.args, getRunningArguments(invocation));
  if (isAsProposed || !invocation.setProposedText || !isModifiableDeclarativeTool(tool)) return;
  const proposed = tool.getModifyContext(signal).getProposedContent(request.args);
  // It may have been for a file of another name.
  invocation.setProposedText(await proposed.catch(() => ''));
}

/** For the model, which shall neither take the call for done nor try it again as it was. */
function describeRefusal({ details }: Question, reason: string | undefined): string {
  const warnings = (details.warnings ?? []).map(warning => `\n- ${warning}`).join('');
  return [
    reason ? REFUSED_WITH_REASON + reason : REFUSED_CALL,
    warnings && `The question came with these warnings:${warnings}`,
  ]
    .filter(Boolean)
    .join('\n');
}

/** The user approved a call that mode `auto` could not decide: its counters start anew. */
function recordAutoModeFallbackResolution(config: Config, outcome: ToolConfirmationOutcome): void {
  if (config.getApprovalMode() !== ApprovalMode.AUTO || !isApproveOutcome(outcome)) return;
  const before = config.getAutoModeDenialState();
  const after = recordFallbackApprove(before);
  if (after === before) {
    log.warn(
      `Auto mode denial counters already clear after fallback approval: ${formatDenialStateLog(before)}`,
    );
    return;
  }
  log.info(
    `Auto mode denial counters reset after fallback approval: ${formatDenialStateLog(before)} -> ${formatDenialStateLog(after)}`,
  );
  config.setAutoModeDenialState(after);
}

async function checkPlanModeAnswer(
  { invocation }: WaitingToolCall,
  { planDecision }: Question,
  answer: ToolCallAnswer,
  { config, signal }: ConfirmationContext,
): Promise<ToolCallAnswer> {
  if (!planDecision) return answer;
  return validatePlanModeShellApproval({
    config,
    decision: planDecision,
    invocationParams: invocation.params,
    signal,
    ...answer,
  });
}

/** Gives `ask` with the question that was answered: the proposal as the user wants it. */
async function applyChanges(
  call: WaitingToolCall,
  question: Question,
  { payload }: ToolCallAnswer,
  { config, signal }: ConfirmationContext,
): Promise<ConfirmationResult> {
  const unchanged: ConfirmationResult = { kind: 'ask', question, invocation: call.invocation };
  // An empty text is one, too.
  if (payload?.newContent !== undefined) {
    return applyInlineModify(call, question, payload.newContent, signal);
  }
  // The answers to the agent's questions come inside the input; they are no other arguments.
  if (!payload?.updatedInput || payload.answers) return unchanged;
  // Hosts send back what they were shown. Only the call that was shown knows what that was.
  const { request, tool } = call;
  const shown = [request.args, getRunningArguments(call.invocation)];
  if (shown.some(args => isDeepStrictEqual(args, payload.updatedInput))) return unchanged;

  const invocation = buildInvocation(tool, payload.updatedInput, request.callId, request.prompt_id);
  if (invocation instanceof Error) return badArguments(invocation);
  const args = getRunningArguments(invocation);
  // The host that sent the arguments has approved them with the same answer.
  const approval = { isApproved: true };
  const verdict = await decideToolCall(config, invocation, request.name, args, signal, approval);
  if (verdict.kind === 'refuse') return verdict;
  const asked = verdict.kind === 'ask' ? { details: verdict.details } : question;
  return { kind: 'ask', question: asked, invocation };
}

async function applyInlineModify(
  call: WaitingToolCall,
  question: Question,
  newContent: string,
  signal: AbortSignal,
): Promise<ConfirmationResult> {
  const { details } = question;
  const { tool, request } = call;
  if (details.type !== 'edit' || !isModifiableDeclarativeTool(tool)) {
    return { kind: 'ask', question, invocation: call.invocation };
  }
  const current = details.originalContent ?? '';
  const modify = tool.getModifyContext(signal);
  const args = getRunningArguments(call.invocation);
  const updated = modify.createUpdatedParams(current, newContent, args);
  const invocation = buildInvocation(tool, updated, request.callId, request.prompt_id);
  if (invocation instanceof Error) return badArguments(invocation);
  const fileDiff = createPatchSmart(details.filePath, current, newContent, 'Current', 'Proposed');
  return {
    kind: 'ask',
    question: withProposal(question, details, fileDiff, newContent),
    invocation,
  };
}

/** An editor that fails, or none at all, leaves the old proposal waiting. */
async function editProposal(
  call: WaitingToolCall,
  question: Question,
  { config, signal, getPreferredEditor, onEditorClose, onEditorOpen }: ConfirmationContext,
): Promise<ConfirmationResult> {
  const { tool, request } = call;
  const { details } = question;
  const unchanged: ConfirmationResult = { kind: 'ask', question, invocation: call.invocation };
  const editor = getPreferredEditor();
  if (!editor || details.type !== 'edit' || !isModifiableDeclarativeTool(tool)) return unchanged;
  try {
    if (!checkHasEditorType(editor)) {
      throw new Error(`${EDITOR_DISPLAY_NAMES[editor]} is not installed.`);
    }
    const modify = tool.getModifyContext(signal);
    const { updatedParams, updatedDiff } = await modifyWithEditor(
      getRunningArguments(call.invocation),
      modify,
      editor,
      signal,
      onEditorClose,
      onEditorOpen,
    );
    const invocation = buildInvocation(tool, updatedParams, request.callId, request.prompt_id);
    if (invocation instanceof Error) throw invocation;
    const refusal = await findRefusal(call, invocation, config, signal);
    if (refusal) return refusal;
    const newContent = await modify.getProposedContent(updatedParams);
    const updated = withProposal(question, details, updatedDiff, newContent);
    return { kind: 'ask', question: updated, invocation };
  } catch (error) {
    config.getWarnings().push(`The change could not be edited: ${getErrorMessage(error)}`);
    return unchanged;
  }
}

/** The user approves what he sees, perhaps changed by hand, but no rule that forbids it is lifted by that. */
async function findRefusal(
  { request }: WaitingToolCall,
  invocation: ToolInvocation,
  config: Config,
  signal: AbortSignal,
): Promise<Extract<ConfirmationResult, { kind: 'refuse' }> | undefined> {
  const args = getRunningArguments(invocation);
  const judgement = await judgeToolCall(config, invocation, request.name, args, signal, {
    isApproved: true,
  });
  return judgement.kind === 'refuse' ? judgement : undefined;
}

function withProposal(
  question: Question,
  details: EditConfirmationDetails,
  fileDiff: string,
  newContent: string,
): Question {
  return { ...question, details: { ...details, fileDiff, newContent } };
}

/** The user has said yes. What the tool can't do with that is told, and the call runs all the same. */
async function tellTool(
  { details }: Question,
  { outcome, payload }: ToolCallAnswer,
  config: Config,
): Promise<void> {
  try {
    await details.onConfirm(outcome, payload);
  } catch (error) {
    config.getWarnings().push(getErrorMessage(error));
  }
}

async function keepRules(
  { details }: Question,
  { outcome, payload }: ToolCallAnswer,
  config: Config,
): Promise<void> {
  if (worksForChat(config)) {
    keepChatRules(config, listRulesToKeep(outcome, details, payload));
    return;
  }
  const manager = config.getPermissionManager();
  const persist = config.getPersistPermissionRule();
  try {
    await persistPermissionOutcome(outcome, details, persist, manager, payload);
  } catch (error) {
    config.getWarnings().push(`The rule could not be saved: ${getErrorMessage(error)}`);
  }
}

function badArguments({ message }: Error): ConfirmationResult {
  const errorType = ToolErrorType.INVALID_TOOL_PARAMS;
  return { kind: 'refuse', message, errorType, failureKind: 'tool_error' };
}

const log = createDebugLogger('TOOL_SCHEDULER');
