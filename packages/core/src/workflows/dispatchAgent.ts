/** Has one call of a script answered by an agent. All that workflows know of agents stands here. */
import { getBuiltinAgents } from '../agents/definitions/builtinAgents.ts';
import type { SubagentConfig } from '../agents/definitions/subagentConfig.ts';
import type { AgentEventEmitter, AgentTerminateMode } from '../agents/runtime/agentEvents.ts';
import type { AgentOutcome } from '../agents/runtime/agentOutcome.ts';
import { BUBBLE_APPROVAL_MODE } from '../agents/runtime/approvalMode.ts';
import { type AgentLaunch, launchAgent } from '../agents/runtime/launchAgent.ts';
import type { Config } from '../config/config.ts';
import { isRegisteredWorktree } from '../git/worktrees/agentWorktrees.ts';
import { ToolNames } from '../tools/base/toolNames.ts';
import { SyntheticOutputTool } from '../tools/structuredOutputTool.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import { findSchemaFault } from '../utils/json/schemaValidator.ts';
import { resolvePath } from '../utils/paths/paths.ts';
import { formatDuration } from '../utils/text/formatters.ts';
import { sanitizeLine } from '../utils/text/sanitizeText.ts';
import { MAX_TIMER_MS, resolveStallMs } from './workflowLimits.ts';

export interface AgentDispatch {
  prompt: string;
  /** As the script gave them. */
  options: Readonly<Record<string, unknown>>;
  /** That of the phase, for calls that name none. */
  defaultModel?: string | undefined;
  signal: AbortSignal;
  onStart: (agentId: string, emitter: AgentEventEmitter) => void;
  /** Told once, however the agent has ended. */
  onSpent: (outputTokens: number) => void;
}

/** Gives the agent's last words, or the value for which the call has a schema. */
export async function dispatchAgent(config: Config, dispatch: AgentDispatch): Promise<unknown> {
  const { prompt, options, defaultModel, signal, onStart, onSpent } = dispatch;
  const { definition, name } = await resolveWorkflowAgentIdentity(config, options);
  // The user has said yes to the script, and not to what his rules forbid.
  const rule = config
    .getPermissionManager()
    ?.findMatchingDenyRule({ toolName: ToolNames.AGENT, specifier: definition.name });
  if (rule) throw new Error(`The agent "${definition.name}" is denied by the rule "${rule}".`);
  const model = readOptionText(options, 'model') ?? defaultModel;
  const ending = new AbortController();
  const answer = createAnswer(options['schema'], () => ending.abort());
  const stall = new StallWatch(resolveStallMs(options['stallMs']), () => ending.abort());
  const { entry, end } = await launchAgent(config, {
    // Two hundred agents that edit unasked are more than the user meant by trusting the folder.
    definition: {
      approvalMode: BUBBLE_APPROVAL_MODE,
      ...definition,
      name,
      ...(model && { model }),
    },
    prompt: answer ? `${prompt}\n\n${HAND_IN}` : prompt,
    description: name,
    isBackgrounded: false,
    asksOnce: true,
    ...readPlace(config, options),
    ...(answer && { ownTools: [answer.tool] }),
    signal: AbortSignal.any([signal, ending.signal]),
    onStart: ({ core }) => {
      stall.follow(core.eventEmitter);
      answer?.follow(core.eventEmitter);
      onStart(core.subagentId, core.eventEmitter);
    },
  });
  const outcome = await end;
  stall.stop();
  onSpent(entry.stats?.outputTokens ?? 0);
  signal.throwIfAborted();
  if (stall.silentMs !== undefined) {
    throw new Error(`The agent was silent for ${formatDuration(stall.silentMs)} and was stopped.`);
  }
  if (answer) {
    if (answer.value) return answer.value;
    if (answer.failures >= MAX_ANSWERS) {
      throw new Error(`None of the ${MAX_ANSWERS} answers of the agent fits the schema.`);
    }
  }
  if (outcome.terminateMode !== 'GOAL') {
    throw terminalDispatchError(entry.agentId, outcome.terminateMode, outcome.message);
  }
  if (answer) throw new Error('The agent has ended without the answer that the schema describes.');
  return appendWorktreePreservedSuffix(outcome);
}

/** What it was started for: a type of agents, or only a name for the screen. */
export async function resolveWorkflowAgentIdentity(
  config: Pick<Config, 'getSubagentManager'>,
  options: Readonly<Record<string, unknown>>,
): Promise<{ definition: SubagentConfig; name: string }> {
  const manager = config.getSubagentManager();
  const agentType = readOptionText(options, 'agentType');
  const found = agentType && (await manager?.findSubagentByName(agentType));
  if (found) return { definition: found, name: found.name };
  const [general] = getBuiltinAgents();
  if (!general) throw new Error('There is no agent for this.');
  const label = sanitizeLine(readOptionText(options, 'label') ?? '');
  return { definition: general, name: label || agentType || 'workflow-agent' };
}

export class WorkflowAgentFailedError extends Error {
  readonly kind: 'max_turns' | 'timeout' | 'error';
  readonly mode: AgentTerminateMode;

  constructor(message: string, kind: WorkflowAgentFailedError['kind'], mode: AgentTerminateMode) {
    super(message);
    this.name = 'WorkflowAgentFailedError';
    this.kind = kind;
    this.mode = mode;
  }
}

export function terminalDispatchError(
  workflowAgentId: string,
  mode: AgentTerminateMode,
  reason?: string,
): Error {
  const message = `Workflow subagent ${workflowAgentId} did not complete (terminate mode: ${mode}).${reason ? ` ${reason}` : ''}`;
  const kind = FAILURE_KINDS[mode];
  return kind ? new WorkflowAgentFailedError(message, kind, mode) : new Error(message);
}

const FAILURE_KINDS: { [Mode in AgentTerminateMode]?: WorkflowAgentFailedError['kind'] } = {
  MAX_TURNS: 'max_turns',
  TIMEOUT: 'timeout',
  ERROR: 'error',
};

/** The changes are worth nothing to a script that does not know where they are. */
export function appendWorktreePreservedSuffix({
  text,
  worktree,
}: Pick<AgentOutcome, 'text' | 'worktree'>): string {
  if (!worktree) return text;
  const gap = text.endsWith('\n') ? '\n' : '\n\n';
  return `${text}${gap}[worktree preserved: ${worktree.path} (branch ${worktree.branch})]`;
}

function readPlace(
  config: Config,
  options: Readonly<Record<string, unknown>>,
): Pick<AgentLaunch, 'isolation' | 'workingDirectory'> {
  const wanted = readOptionText(options, 'workingDir');
  if (wanted) {
    const workingDirectory = resolvePath(config.getTargetDir(), wanted);
    if (isRegisteredWorktree(config, workingDirectory)) return { workingDirectory };
    throw new Error(
      `workingDir must be a worktree that was made or entered in this session: ${workingDirectory}`,
    );
  }
  const isolation = readOptionText(options, 'isolation');
  if (!isolation) return {};
  if (isolation === 'worktree') return { isolation };
  throw new Error(`isolation can only be "worktree", not ${JSON.stringify(isolation)}.`);
}

const MAX_ANSWERS = 3;
/** The rules of agents ask for a text. */
const HAND_IN = `Hand in your result with the tool ${ToolNames.STRUCTURED_OUTPUT}, and not as a normal answer.`;

/** Takes the first value that fits, and ends the agent with it. */
function createAnswer(schema: unknown, endAgent: () => void) {
  if (schema === undefined || schema === null) return undefined;
  const fault = findSchemaFault(schema);
  if (fault || !isRecord(schema)) throw new Error(`The schema can't be used. ${fault}`);
  const given = new Map<string, Record<string, unknown>>();
  const tool = new SyntheticOutputTool(schema);
  const answer = {
    tool,
    value: undefined as object | undefined,
    failures: 0,
    follow(emitter: AgentEventEmitter): void {
      emitter.on('tool_call', ({ name, callId, args }) => {
        if (name === ToolNames.STRUCTURED_OUTPUT) given.set(callId, args);
      });
      emitter.on('tool_result', ({ name, callId, success }) => {
        if (name !== ToolNames.STRUCTURED_OUTPUT || answer.value) return;
        const args = success && given.get(callId);
        // The scheduler has kept what the model wrote. Built, it has the types of the schema.
        if (args) answer.value = tool.build(structuredClone(args)).params;
        else answer.failures++;
        if (answer.value || answer.failures >= MAX_ANSWERS) endAgent();
      });
    },
  };
  return answer;
}

/** Ends an agent from which nothing is heard. It may wait for the user as long as he likes. */
class StallWatch {
  /** There once it has fired. */
  silentMs: number | undefined;
  private readonly limitMs: number;
  private readonly onStall: () => void;
  private readonly questions = new Set<string>();
  private timer: NodeJS.Timeout | undefined;

  constructor(limitMs: number, onStall: () => void) {
    this.limitMs = Math.min(limitMs, MAX_TIMER_MS);
    this.onStall = onStall;
  }

  follow(emitter: AgentEventEmitter): void {
    for (const event of SIGNS_OF_LIFE) emitter.on(event, () => this.rearm());
    emitter.on('tool_waiting_approval', ({ callId }) => {
      this.questions.add(callId);
      this.rearm();
    });
    emitter.on('tool_approval_settled', ({ callId }) => {
      this.questions.delete(callId);
      this.rearm();
    });
    this.rearm();
  }

  stop(): void {
    clearTimeout(this.timer);
  }

  private rearm(): void {
    clearTimeout(this.timer);
    if (this.limitMs === 0 || this.questions.size > 0) return;
    this.timer = setTimeout(() => {
      this.silentMs = this.limitMs;
      this.onStall();
    }, this.limitMs);
  }
}

const SIGNS_OF_LIFE = [
  ...(['start', 'stream_text', 'round_text', 'usage'] as const),
  ...(['tool_call', 'tool_output_update', 'tool_result'] as const),
];

function readOptionText(
  options: Readonly<Record<string, unknown>>,
  name: string,
): string | undefined {
  const value = options[name];
  return typeof value === 'string' && value.trim() ? value : undefined;
}
