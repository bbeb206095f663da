import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { statSync } from 'node:fs';
import { StringDecoder } from 'node:string_decoder';
import type { Config } from '../../config/config.ts';
import { mayRunProjectCode } from '../../config/trustVerdict.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { listReachedPaths } from '../../permissions/linkWarnings.ts';
import { subagentIdentityContext } from '../../runtime/asyncContexts.ts';
import { FlowLimit, LineGate, LineSplitter } from '../../shell/background/monitorLines.ts';
import { DEFAULT_IDLE_MS, type MonitorRegistry } from '../../shell/background/monitorRegistry.ts';
import { isShellCommandReadOnlyASTInDirectory } from '../../shell/commands/commandSafety.ts';
import { normalizeMonitorCommand } from '../../shell/commands/monitorCommand.ts';
import { detectSelfKillCommand, SELF_KILL } from '../../shell/commands/selfKill.ts';
import {
  activeChildProcesses,
  endCommandsAtExit,
  endProcessGroup,
  offerToFreeMemory,
} from '../../shell/execution/runningProcesses.ts';
import { getShellStart, getSpawnOptions } from '../../shell/execution/shellStart.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { resolvePath } from '../../utils/paths/paths.ts';
import { assertHasPipes } from '../../utils/process/childPipes.ts';
import { cutText } from '../../utils/text/formatters.ts';
import { defineTool } from '../base/defineTool.ts';
import { BaseToolInvocation, cutJudgedTexts } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import { createFailure } from '../base/toolResults.ts';
import {
  type ExecConfirmationDetails,
  Kind,
  type PermissionDecision,
  type ToolResult,
} from '../base/toolTypes.ts';
import { describeCommand } from './commandQuestion.ts';
import { endsWithAnswer } from './lastAnswer.ts';

export interface MonitorParams {
  command: string;
  description?: string;
  directory?: string;
  max_events?: number;
  idle_timeout_seconds?: number;
}

const DEFAULT_MAX_EVENTS = 1_000;
const MAX_EVENTS = 10_000;
const DEFAULT_IDLE_SECONDS = DEFAULT_IDLE_MS / 1_000;
const MAX_IDLE_SECONDS = 24 * 60 * 60;
const KILL_DELAY_MS = 200;

const DESCRIPTION = `Watches a command in the background and tells you of each line it prints, as it comes. Use it to wait for something that happens later: an error in a log, the end of a build, a server that is ready.

- Each line reaches you as a message, so let the command print only what matters: \`tail -n0 -F app.log | grep --line-buffered -i error\`.
- Only standard output counts. Add \`2>&1\` to hear of errors, too.
- Go on with your work, or end your answer; you are woken. For output that you want to read as a whole, run the command in the background instead.`;

const SCHEMA = {
  type: 'object',
  properties: {
    command: { type: 'string', description: 'The shell command to watch.' },
    description: { type: 'string', description: 'What you watch for, in a few words.' },
    directory: { type: 'string', description: 'Where it runs; the working folder if left out.' },
    max_events: {
      type: 'integer',
      minimum: 1,
      maximum: MAX_EVENTS,
      description: `The monitor ends after so many lines (default ${DEFAULT_MAX_EVENTS}).`,
    },
    idle_timeout_seconds: {
      type: 'number',
      minimum: 1,
      maximum: MAX_IDLE_SECONDS,
      description: `It also ends when nothing came for so long (default ${DEFAULT_IDLE_SECONDS}).`,
    },
  },
  required: ['command'],
};

export const MonitorTool = defineTool<MonitorParams>({
  name: ToolNames.MONITOR,
  description: DESCRIPTION,
  kind: Kind.Execute,
  schema: SCHEMA,
  isOutputMarkdown: false,
  /** Its own words for the command must not speak for it. */
  toAutoClassifierInput({ description, ...params }) {
    return cutJudgedTexts(params);
  },
  validate: ({ command }) => (detectSelfKillCommand(command) ? SELF_KILL : null),
  invoke: (params, config) => new MonitorInvocation(params, config),
});

class MonitorInvocation extends BaseToolInvocation<MonitorParams> {
  private readonly config: Config;
  private readonly directory: string;
  private callId: string | undefined;

  constructor(params: MonitorParams, config: Config) {
    super(params);
    this.config = config;
    this.directory = resolvePath(config.getTargetDir(), params.directory ?? '.');
  }

  setCallId(callId: string): void {
    this.callId = callId;
  }

  getDescription(): string {
    const { command, description } = this.params;
    return `Monitor: ${cutText(description || normalizeMonitorCommand(command).spawnCommand, 100)}`;
  }

  reachedPaths(): string[] {
    return listReachedPaths(this.params.command, this.directory);
  }

  override async getDefaultPermission(): Promise<PermissionDecision> {
    const { safetyCommand } = normalizeMonitorCommand(this.params.command);
    try {
      const isReadOnly = await isShellCommandReadOnlyASTInDirectory(safetyCommand, this.directory);
      return isReadOnly && (await this.findClosedReads()).length === 0 ? 'allow' : 'ask';
    } catch (error) {
      log.warn('AST read-only check failed, falling back to ask:', error);
      return 'ask';
    }
  }

  override async getConfirmationDetails(): Promise<ExecConfirmationDetails> {
    const { command } = this.params;
    return describeCommand({
      command: normalizeMonitorCommand(command).spawnCommand,
      directory: this.directory,
      isBackground: true,
      projectRoot: this.config.getProjectRoot(),
      isTrusted: mayRunProjectCode(this.config.isTrustedFolder()),
      readFolderTrust: this.config.readFolderTrust,
      closedReads: await this.findClosedReads(),
    });
  }

  /** What it prints reaches the model, so it may show no more than the file tools. */
  private async findClosedReads(): Promise<Array<string | undefined>> {
    const { safetyCommand } = normalizeMonitorCommand(this.params.command);
    const manager = this.config.getPermissionManager();
    return (await manager?.findClosedReads(safetyCommand, this.directory, this.config)) ?? [];
  }

  async execute(): Promise<ToolResult> {
    const registry = this.config.getMonitorRegistry();
    if (!registry) return createFailure('Monitors are not available in this session.');
    const { command, description } = this.params;
    if (!isDirectory(this.directory)) return createFailure(`There is no folder ${this.directory}.`);
    const { spawnCommand } = normalizeMonitorCommand(command);
    const monitorId = `monitor-${randomBytes(4).toString('hex')}`;
    const abortController = new AbortController();
    const agentId = subagentIdentityContext.getStore()?.id;
    try {
      registry.register({
        monitorId,
        abortController,
        command: spawnCommand,
        description: description || spawnCommand,
        maxEvents: this.params.max_events ?? DEFAULT_MAX_EVENTS,
        idleTimeoutMs: (this.params.idle_timeout_seconds ?? DEFAULT_IDLE_SECONDS) * 1_000,
        ...(this.callId && { toolUseId: this.callId }),
        // Its notices go to the agent that has started it.
        ...(agentId && { ownerAgentId: agentId }),
      });
    } catch (error) {
      return createFailure(getErrorMessage(error));
    }
    try {
      this.start(spawnCommand, monitorId, registry, abortController.signal);
    } catch (error) {
      registry.cancel(monitorId, { notify: false });
      return createFailure(`The command could not be started: ${getErrorMessage(error)}`);
    }
    const text = `Monitor ${monitorId} is running. You get a message for each line; go on meanwhile, or end your answer.`;
    // Else a script would wait half an hour for a log in which nothing happens any more.
    const end = endsWithAnswer(this.config)
      ? ` This session can't end before the monitor does: stop it with ${ToolNames.TASK_STOP} as soon as you know enough.`
      : '';
    return { llmContent: `${text}${end}`, returnDisplay: `${monitorId} is running.` };
  }

  private start(
    command: string,
    monitorId: string,
    registry: MonitorRegistry,
    signal: AbortSignal,
  ): void {
    const { config, directory } = this;
    endCommandsAtExit();
    const shell = getShellStart(command);
    const session = { id: config.getSessionId(), projectDir: config.getStorage().getProjectDir() };
    const settings = config.getShellExecutionConfig();
    const child = spawn(shell.executable, shell.args, {
      ...getSpawnOptions({ directory, settings, session }, shell),
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    assertHasPipes(child);
    const { pid } = child;
    const entry = registry.get(monitorId);
    if (entry && pid !== undefined) entry.pid = pid;
    if (pid !== undefined) {
      activeChildProcesses.add(pid);
      offerToFreeMemory(pid);
    }
    let hasEnded = false;
    const gate = new LineGate(line => registry.emitEvent(monitorId, line));
    const lines = new LineSplitter(line => {
      gate.take(line);
      if (entry) entry.droppedLines = gate.droppedLines;
    });
    const decoder = new StringDecoder('utf8');
    const flow = new FlowLimit(child.stdout);
    child.stdout.on('data', (chunk: Buffer) => {
      lines.push(decoder.write(chunk));
      flow.note(chunk.length);
    });
    child.on('error', error => {
      hasEnded = true;
      registry.emitEvent(monitorId, `The command could not be started: ${error.message}`);
      registry.complete(monitorId, null);
    });
    child.on('exit', () => {
      if (pid !== undefined) activeChildProcesses.delete(pid);
    });
    // Its last lines come after its end, and what it has started may hold the pipe open.
    child.on('close', code => {
      hasEnded = true;
      lines.end();
      registry.complete(monitorId, code);
    });
    const killDirectly = () => {
      if (!child.kill('SIGKILL'))
        log.warn(`Monitor ${monitorId} could not be stopped (pid=${pid}).`);
    };
    const stop = () => {
      if (!hasEnded && pid !== undefined)
        endProcessGroup(pid, { graceMs: KILL_DELAY_MS, killDirectly });
    };
    signal.addEventListener('abort', stop, { once: true });
  }
}

function isDirectory(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() === true;
}

const log = createDebugLogger('MONITOR');
