import type { AgentCommand, ChannelBridge } from '../bridge/channelBridge.ts';
import type { ChannelConfig } from '../config/channelConfig.ts';
import type { ChannelEnvelope } from '../inbound/envelope.ts';
import type { LoopController } from '../loops/loopController.ts';
import type { MemoryFlow } from '../memory/memoryFlow.ts';
import type { NamedSessionManager } from '../namedSessions/namedSessionManager.ts';

/** What the commands of every channel need of it. */
export interface CommandHost {
  readonly name: string;
  readonly config: ChannelConfig;
  readonly memory: MemoryFlow;
  readonly loops: LoopController | undefined;
  readonly tasks: NamedSessionManager | undefined;
  readonly commands: CommandTable;
  getBridge(): Pick<ChannelBridge, 'supportsWorktrees'>;
  /** As members have to type it here. */
  prefixedCommand(command: string): string;
  isSharedSession(envelope: ChannelEnvelope): boolean;
  getSessionId(envelope: ChannelEnvelope): string | undefined;
  getAgentCommands(envelope: ChannelEnvelope): readonly AgentCommand[];
  beginAnew(envelope: ChannelEnvelope): Promise<void>;
  cancel(envelope: ChannelEnvelope): Promise<'idle' | 'cancelled' | 'failed'>;
  /** The answer comes by itself. */
  askAside(envelope: ChannelEnvelope, question: string): void;
}

export interface ChannelCommand {
  name: string;
  /** What stands behind the name: "add "<cron>" <prompt>". */
  usage?: string;
  /** One line for `/help`. Without one the command is another name of one that is listed. */
  description?: string;
  /** The reply to members who have no say in a session that many share. */
  refusal?: string;
  /** False where the channel has no such thing. Then the agent gets the message. */
  isAvailable?(host: CommandHost): boolean;
  /** Gives the reply. A failure becomes one, too. */
  run(
    host: CommandHost,
    envelope: ChannelEnvelope,
    args: string,
  ): string | undefined | Promise<string | undefined>;
}

/** The commands that a channel answers itself, so that they work while the agent hangs. */
export class CommandTable {
  private readonly commands = new Map<string, ChannelCommand>();

  register(...commands: readonly ChannelCommand[]): void {
    for (const command of commands) this.commands.set(command.name, command);
  }

  find(name: string, host: CommandHost): ChannelCommand | undefined {
    return this.list(host).find(command => command.name === name);
  }

  list(host: CommandHost): ChannelCommand[] {
    return [...this.commands.values()].filter(command => command.isAvailable?.(host) ?? true);
  }
}
