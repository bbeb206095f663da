import type { BoundaryArtifact } from '../../engine/content/resultBoundaryDiagnostics.ts';
import { describeInvocation } from '../../tools/base/describeBehindName.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { Kind } from '../../tools/base/toolTypes.ts';
import { readText } from '../../utils/json/members.ts';
import { sanitizeTerminalText } from '../../utils/text/sanitizeText.ts';
import { BaseEmitter } from './baseEmitter.ts';
import { registerUpdateArtifact } from './boundaryObservation.ts';
import type { ClientToolKind, ToolCallMetadata, ToolCallStatus } from './sessionUpdate.ts';
import { extractTranscriptTodoPlan } from './todoPlans.ts';
import {
  defaultToolResultContentPrefix,
  stripBoundaryArtifactsFromRawOutput,
  toTextEntry,
} from './toolResultContent.ts';
import {
  createTranscriptPlanUpdate,
  createTranscriptToolCallResultUpdate,
  createTranscriptToolCallStartUpdate,
  resolveToolProvenance,
  type SubagentMetadata,
} from './updateBuilders.ts';

export interface ToolCallResult {
  toolName: string;
  callId: string;
  success: boolean;
  /** What the model gets. */
  message: readonly unknown[];
  resultDisplay?: unknown;
  errorMessage?: string;
  boundaryArtifact?: BoundaryArtifact;
  args?: Record<string, unknown>;
  artifacts?: readonly unknown[];
  subagent?: SubagentMetadata;
}

/** Shows each call of a tool as a card: its start, its work, its result. */
export class ToolCallEmitter extends BaseEmitter {
  /** Announced while their arguments were still on the way. */
  private readonly preparedCallIds = new Set<string>();

  async emitStart(
    callId: string,
    toolName: string,
    args: Record<string, unknown> | undefined,
    status: ToolCallStatus = 'pending',
    { isPreparing = false, subagent }: { isPreparing?: boolean; subagent?: SubagentMetadata } = {},
  ): Promise<void> {
    // The list of todos reaches clients as a plan, and never as a card.
    if (this.isTodoWriteTool(toolName)) return;
    // The return value of delete tells whether this call was announced before. An announcement is
    // sent with asUpdate false and notes the id; the real start then finds the id, is sent with
    // asUpdate true and leaves nothing noted. A repeated announcement is an update as well, and
    // the next line notes its id again.
    const asUpdate = this.preparedCallIds.delete(callId);
    if (isPreparing) this.preparedCallIds.add(callId);
    await this.sendUpdate(
      createTranscriptToolCallStartUpdate({
        callId,
        toolName,
        args,
        status,
        asUpdate,
        metadata: this.resolveToolMetadata(toolName, args),
        extra: {
          ...subagent,
          ...resolveToolProvenance(toolName, subagent),
          ...(isPreparing && { phase: 'preparing' }),
        },
      }),
    );
  }

  async emitResult(result: ToolCallResult): Promise<void> {
    // What is picked out by name here does not slip into the update through rest. That matters for
    // boundaryArtifact, which is kept beside the update and not in it.
    const { toolName, callId, resultDisplay, args, subagent, boundaryArtifact, ...rest } = result;
    // Cleared at every end of a call, so that the set doesn't grow and an id used again counts as
    // new.
    this.preparedCallIds.delete(callId);
    if (this.isTodoWriteTool(toolName)) {
      const plan = extractTranscriptTodoPlan(resultDisplay, args);
      // With neither a readable display nor a list in the arguments, the client is told nothing
      // about this call.
      if (!plan) return;
      await this.sendUpdate(
        createTranscriptPlanUpdate(plan.todos, this.context.usage, {
          todoPlanId: plan.planId,
          planToolCallId: callId,
          sessionWorkflow: plan.sessionWorkflow,
          ...(subagent && { extra: { ...subagent } }),
        }),
      );
      return;
    }
    const update = createTranscriptToolCallResultUpdate({
      ...rest,
      toolName,
      callId,
      resultDisplay: stripBoundaryArtifactsFromRawOutput(resultDisplay),
      contentPrefix: defaultToolResultContentPrefix(resultDisplay),
      extra: { ...subagent, ...resolveToolProvenance(toolName, subagent) },
    });
    // Has to come before sending, since observers look the artifact up by this very object while
    // the update is on its way out.
    if (boundaryArtifact) registerUpdateArtifact(update, boundaryArtifact);
    await this.sendUpdate(update);
  }

  /** The model has thought better of it before the call was complete. */
  async emitPreparationDiscarded(callId: string, toolName: string): Promise<void> {
    if (this.isTodoWriteTool(toolName)) return;
    this.preparedCallIds.delete(callId);
    // The statuses know no discard, so the card ends as failed. The preparationDiscarded mark
    // tells it apart from a call that ran and failed.
    await this.sendUpdate({
      sessionUpdate: 'tool_call_update',
      toolCallId: callId,
      status: 'failed',
      content: [],
      _meta: {
        toolName,
        phase: 'preparing',
        preparationDiscarded: true,
        ...resolveToolProvenance(toolName),
      },
    });
  }

  async emitError(
    callId: string,
    toolName: string,
    error: Error,
    subagent?: SubagentMetadata,
  ): Promise<void> {
    this.preparedCallIds.delete(callId);
    await this.sendUpdate(
      createTranscriptToolCallResultUpdate({
        toolName,
        callId,
        success: false,
        errorMessage: error.message,
        extra: { ...subagent, ...resolveToolProvenance(toolName, subagent) },
      }),
    );
  }

  /** For clients that show no calls inside of a call. */
  async emitProgressUpdate(
    parentCallId: string,
    subagentType: string,
    message: string,
    toolName?: string,
  ): Promise<void> {
    if (toolName && this.isTodoWriteTool(toolName)) return;
    // Addressed to the card of the parent call, which stays in progress. Its content is the latest
    // message alone.
    await this.sendUpdate({
      sessionUpdate: 'tool_call_update',
      toolCallId: parentCallId,
      status: 'in_progress',
      content: [toTextEntry(sanitizeTerminalText(message))],
      _meta: { subagentType, provenance: 'subagent', subagentProgress: true },
    });
  }

  resolveToolMetadata(
    toolName: string,
    args: Record<string, unknown> | undefined,
  ): ToolCallMetadata {
    const { config } = this.context;
    if (!config) return fallbackToolMetadata(toolName, args);
    const tool = config.getToolRegistry()?.getTool(toolName);
    const title = tool?.displayName ?? toolName;
    // Without arguments there is nothing to build an invocation from, so even a known tool gets
    // the kind 'other' and no locations.
    if (!tool || !args) return { title, locations: [], kind: 'other' };
    const kind = this.mapToolKind(tool.kind, toolName);
    // A call needs a title even if the tool rejects its arguments. When building, describing or
    // locating throws, the kind is kept, the locations are dropped, and the title uses the
    // description argument: 'Shell' with 'list files' gives 'Shell: list files'.
    try {
      const invocation = tool.build(args);
      return {
        title: `${title}: ${describeInvocation(invocation)}`,
        kind,
        locations: invocation
          .toolLocations()
          .map(({ path, line }) => ({ path, line: line ?? null })),
      };
    } catch {
      const description = readText(args, 'description');
      return {
        title: description === undefined ? title : `${title}: ${description}`,
        kind,
        locations: [],
      };
    }
  }

  /**
   * For the two plan mode tools the name outweighs the kind that the tool itself states.
   */
  mapToolKind(kind: Kind | undefined, toolName: string): ClientToolKind {
    const { ENTER_PLAN_MODE, EXIT_PLAN_MODE } = ToolNames;
    if (toolName === ENTER_PLAN_MODE || toolName === EXIT_PLAN_MODE) return 'switch_mode';
    return kind ?? Kind.Other;
  }

  isTodoWriteTool(toolName: string): boolean {
    return toolName === ToolNames.TODO_WRITE;
  }

  static resolveToolProvenance = resolveToolProvenance;
}

/** What name and arguments alone tell of a call. */
export function fallbackToolMetadata(toolName: string, args: unknown): ToolCallMetadata {
  // A blank description counts as none, so that the title doesn't end in a bare colon: 'grep' with
  // two spaces stays 'grep', and with ' find it ' it becomes 'grep: find it'.
  const description = readText(args, 'description')?.trim();
  const title = description ? `${toolName}: ${description}` : toolName;
  return { title, locations: [], kind: 'other' };
}
