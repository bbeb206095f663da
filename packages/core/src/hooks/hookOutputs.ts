/*
 * Turns the answer of a hook into an object that the firing code can question. readHookOutput
 * reduces raw JSON to the fields whose types fit, and createHookOutput wraps a HookOutput in the
 * class for its event, or in the default class where the event has none of its own. What lies
 * inside hookSpecificOutput is not checked on entry, so the methods that read it test the type
 * themselves. Where two places of one answer disagree, the stricter one wins.
 */
import { createDebugLogger } from '../log/debugLogger.ts';
import type { ToolCallResponseInfo } from '../tools/base/toolTypes.ts';
import type { HookEventName, HookOutput } from './hookTypes.ts';
import { isToolArtifactLike } from './toolArtifacts.ts';

/** What one firing of an event came to, with the questions that the firing code asks of it. */
export class DefaultHookOutput implements HookOutput {
  continue?: boolean;
  stopReason?: string;
  suppressOutput?: boolean;
  systemMessage?: string;
  decision?: HookOutput['decision'];
  reason?: string;
  hookSpecificOutput?: HookOutput['hookSpecificOutput'];
  terminalSequence?: string;

  constructor(output: HookOutput = {}) {
    // A shallow copy: hookSpecificOutput stays the very object that was passed in. Fields that the
    // caller leaves out stay undefined.
    Object.assign(this, output);
  }

  /** For the model. */
  getAdditionalContext(): string | undefined {
    const context: unknown = this.hookSpecificOutput?.additionalContext;
    // A hook may put anything here, so a number or an object counts as no context. An empty string
    // is passed on as it is.
    return typeof context === 'string' ? context : undefined;
  }

  getBlockingError(): { blocked: boolean; reason: string } {
    const blocked = this.decision === 'block' || this.decision === 'deny';
    // The reason is empty, not NO_REASON, when the hook gave none. getPermissionAnswer relies on
    // that to fall through to its next source.
    return { blocked, reason: blocked ? (this.reason ?? '') : '' };
  }

  shouldStopExecution(): boolean {
    // Only an explicit false stops. A hook that leaves the field out lets the work go on.
    return this.continue === false;
  }

  getEffectiveReason(): string {
    // With || an empty text counts as missing: stopReason '' and reason 'x' give 'x'.
    return this.stopReason || this.reason || NO_REASON;
  }

  /** What clients may show beside the tool's own files. */
  getArtifacts(): NonNullable<ToolCallResponseInfo['artifacts']> {
    const artifacts = this.hookSpecificOutput?.['artifacts'];
    if (!Array.isArray(artifacts)) return [];
    // The default comes before the spread, so an artifact that names its own kind keeps it.
    // Entries that fail the test drop out one by one.
    return artifacts.filter(isToolArtifactLike).map(each => ({ kind: 'other', ...each }));
  }
}

export class PreToolUseHookOutput extends DefaultHookOutput {
  getPermissionDecision(): 'allow' | 'ask' | 'deny' | undefined {
    // A top-level 'allow' beside a permissionDecision of 'ask' gives 'ask'. Callers need not know
    // 'block', which becomes 'deny' here.
    const decision = getStrictestDecision(this);
    return decision === 'block' ? 'deny' : decision;
  }

  /** Arguments to run the call with instead of its own. */
  getUpdatedInput(): Record<string, unknown> | undefined {
    return readRecord(this.hookSpecificOutput?.['updatedInput']);
  }

  override getEffectiveReason(): string {
    const reason = this.hookSpecificOutput?.['permissionDecisionReason'];
    // The reason given for the permission goes before the general ones; an empty one falls back to
    // them.
    return typeof reason === 'string' && reason ? reason : super.getEffectiveReason();
  }
}

export class PostToolUseHookOutput extends DefaultHookOutput {
  constructor(output: HookOutput = {}) {
    super(output);
    // Runs after the fields are copied, so only gaps are filled. A 'block' without a reason
    // therefore gets NO_REASON from getBlockingError here, where the default class gives an empty
    // text.
    if (!this.decision) {
      log.debug('A PostToolUse hook gave no decision: "allow" counts.');
      this.decision = 'allow';
    }
    if (!this.reason) {
      log.debug('A PostToolUse hook gave no reason.');
      this.reason = NO_REASON;
    }
  }
}

export class PostToolUseFailureHookOutput extends DefaultHookOutput {}
export class PostToolBatchHookOutput extends DefaultHookOutput {}
export class UserPromptExpansionHookOutput extends DefaultHookOutput {}

export class StopHookOutput extends DefaultHookOutput {
  getStopReason(): string | undefined {
    // Reads stopReason alone, not reason, and gives undefined for an empty one, so that no heading
    // stands without text.
    return this.stopReason ? `Stop hook feedback:\n${this.stopReason}` : undefined;
  }
}

/** The answer that a hook gives in the user's place. */
export interface HookPermissionAnswer {
  behavior: 'allow' | 'deny';
  updatedInput?: Record<string, unknown>;
  message?: string;
}

export class PermissionRequestHookOutput extends DefaultHookOutput {
  getPermissionAnswer(): HookPermissionAnswer | undefined {
    // This decision is a record inside hookSpecificOutput, with a behavior of its own, and not the
    // top-level word of the same name.
    const answer = readRecord(this.hookSpecificOutput?.['decision']);
    const { blocked, reason } = this.getBlockingError();
    // Refusals are tested first, so one of them beats an 'allow' elsewhere: decision 'allow' with
    // behavior 'deny' ends as 'deny'.
    if (blocked || this.shouldStopExecution() || answer?.['behavior'] === 'deny') {
      const message = answer?.['message'];
      return {
        behavior: 'deny',
        message: reason || (typeof message === 'string' && message) || this.getEffectiveReason(),
      };
    }
    // Without an 'allow' in either place the hook has not answered, and 'ask' ends here too.
    if (this.decision !== 'allow' && answer?.['behavior'] !== 'allow') return undefined;
    // The arguments beside the behavior win over those one level up. The two are not merged.
    const updatedInput =
      readRecord(answer?.['updatedInput']) ?? readRecord(this.hookSpecificOutput?.['updatedInput']);
    return { behavior: 'allow', ...(updatedInput && { updatedInput }) };
  }

  getPermissionDecision(): 'allow' | 'deny' | undefined {
    return this.getPermissionAnswer()?.behavior;
  }

  /** Arguments to run the call with instead of its own. */
  getUpdatedInput(): Record<string, unknown> | undefined {
    return this.getPermissionAnswer()?.updatedInput;
  }
}

/**
 * An event missing here gets DefaultHookOutput. The exact classes must stay visible to the type
 * system, since HookOutputOf looks them up.
 */
const OUTPUT_CLASSES = {
  PreToolUse: PreToolUseHookOutput,
  PostToolUse: PostToolUseHookOutput,
  PostToolUseFailure: PostToolUseFailureHookOutput,
  PostToolBatch: PostToolBatchHookOutput,
  UserPromptExpansion: UserPromptExpansionHookOutput,
  Stop: StopHookOutput,
  SubagentStop: StopHookOutput,
  PermissionRequest: PermissionRequestHookOutput,
} as const satisfies Partial<Record<HookEventName, new (output?: HookOutput) => DefaultHookOutput>>;

type OutputClasses = typeof OUTPUT_CLASSES;
/**
 * Makes the same choice for types that createHookOutput makes at run time: SubagentStop gives
 * StopHookOutput, SessionEnd the default class.
 */
export type HookOutputOf<Event extends HookEventName> = Event extends keyof OutputClasses
  ? InstanceType<OutputClasses[Event]>
  : DefaultHookOutput;

export function createHookOutput<Event extends HookEventName>(
  event: Event,
  output: HookOutput,
): HookOutputOf<Event>;
export function createHookOutput(event: HookEventName, output: HookOutput): DefaultHookOutput {
  const OutputClass =
    event in OUTPUT_CLASSES ? OUTPUT_CLASSES[event as keyof OutputClasses] : undefined;
  return OutputClass ? new OutputClass(output) : new DefaultHookOutput(output);
}

/** Takes from a hook's JSON what can be used. Everything else is left out. */
export function readHookOutput(value: unknown): HookOutput | undefined {
  const fields = readRecord(value);
  if (!fields) return undefined;
  const specific = readRecord(fields['hookSpecificOutput']);
  // The word must match exactly, so 'Block' is warned about and dropped while the other fields of
  // the answer are still used.
  const decision = DECISIONS.find(each => each === fields['decision']);
  if (fields['decision'] !== undefined && !decision) {
    log.warn(`A hook gave a decision that nobody knows: ${JSON.stringify(fields['decision'])}`);
  }
  const output: HookOutput = {};
  for (const name of FLAGS) {
    const flag = fields[name];
    // The text "false" is no flag: a hook that writes it for continue stops nothing.
    if (typeof flag === 'boolean') output[name] = flag;
  }
  for (const name of TEXTS) {
    const text = fields[name];
    if (typeof text === 'string') output[name] = text;
  }
  if (decision) output.decision = decision;
  if (specific) output.hookSpecificOutput = specific;
  return output;
}

const FLAGS = ['continue', 'suppressOutput'] as const;
const TEXTS = ['stopReason', 'systemMessage', 'reason', 'terminalSequence'] as const;

/** A hook may say it in either of two places. */
export function getStrictestDecision(output: HookOutput): HookOutput['decision'] {
  const said = [output.decision, output.hookSpecificOutput?.['permissionDecision']];
  // Searches in the order of DECISIONS, not of the places, so 'allow' and 'deny' give 'deny'.
  // Unknown words match nothing.
  return DECISIONS.find(decision => said.includes(decision));
}

/** The strictest first. */
const DECISIONS = ['block', 'deny', 'ask', 'allow'] as const;

function readRecord(value: unknown): Record<string, unknown> | undefined {
  // The null test is needed because typeof null is 'object'. The result is a shallow copy.
  return typeof value === 'object' && value !== null && !Array.isArray(value)
    ? { ...value }
    : undefined;
}

const NO_REASON = 'No reason provided';
const log = createDebugLogger('HOOKS');
