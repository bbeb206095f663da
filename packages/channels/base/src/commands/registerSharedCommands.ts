import { sanitizeDisplayText } from '../text/guards.ts';
import type { ChannelCommand, CommandTable } from './commandTable.ts';
import { LOOP_COMMAND } from './loopCommands.ts';
import { TASK_COMMANDS } from './taskCommands.ts';
import { WHO_STATUS_COMMANDS } from './whoStatus.ts';

export function registerSharedCommands(table: CommandTable): void {
  table.register(
    HELP,
    beginAnew('new', 'begin a new conversation'),
    beginAnew('clear'),
    beginAnew('reset'),
    CANCEL,
    ...ANSWER_COMMANDS,
    BTW,
    ...MEMORY_COMMANDS,
    LOOP_COMMAND,
    ...TASK_COMMANDS,
    ...WHO_STATUS_COMMANDS,
  );
}

const HELP: ChannelCommand = {
  name: 'help',
  description: 'show this',
  run(host, envelope) {
    const own = host.commands.list(host).flatMap(({ name, usage, description }) => {
      const words = [`/${name}`, ...(usage ? [usage] : [])].join(' ');
      return description ? [`${host.prefixedCommand(words)} - ${description}`] : [];
    });
    const agents = host
      .getAgentCommands(envelope)
      .map(({ name, description }) =>
        [host.prefixedCommand(`/${name}`), sanitizeDisplayText(description, 100).split('\n')[0]]
          .filter(Boolean)
          .join(' - '),
      );
    return [
      'Write what you want to have done, and I work on it.',
      '',
      ...own,
      ...(agents.length > 0 ? ['', 'For the work itself:', ...agents] : []),
    ].join('\n');
  },
};

function beginAnew(name: string, description?: string): ChannelCommand {
  return {
    name,
    ...(description && { description }),
    refusal: 'Only authorized members can clear this shared session.',
    async run(host, envelope) {
      await host.beginAnew(envelope);
      return 'This is a new conversation. What can I do for you?';
    },
  };
}

const CANCEL: ChannelCommand = {
  name: 'cancel',
  description: 'stop what I am doing',
  refusal: 'Only authorized members can cancel requests in this shared session.',
  async run(host, envelope) {
    switch (await host.cancel(envelope)) {
      case 'idle':
        return 'No request is currently running.';
      case 'cancelled':
        return 'Cancelled current request.';
      case 'failed':
        return 'Failed to cancel current request.';
    }
  },
};

/** While a question is open, they are answers to it and never come here. */
const ANSWER_COMMANDS: readonly ChannelCommand[] = [
  { name: 'approve', description: 'allow what I ask for; /always and /deny answer it, too' },
  { name: 'always' },
  { name: 'deny' },
].map(command => ({ ...command, run: () => 'There is no open question.' }));

const BTW: ChannelCommand = {
  name: 'btw',
  usage: '<question>',
  description: 'ask something while the work goes on',
  refusal: 'Only authorized members can view this shared session.',
  run(host, envelope, args) {
    if (!args) return `Usage: ${host.prefixedCommand('/btw <question>')}`;
    host.askAside(envelope, args);
    return undefined;
  },
};

const MEMORY_COMMANDS: readonly ChannelCommand[] = [
  {
    name: 'remember',
    usage: '<fact>',
    description: 'keep a fact for all conversations of this chat',
    refusal: 'Only authorized members can change the memory of this chat.',
    run: (host, envelope, args) =>
      args
        ? host.memory.remember(envelope, args)
        : `Usage: ${host.prefixedCommand('/remember <fact>')}`,
  },
  {
    name: 'memory',
    description: 'list what I remember for this chat',
    refusal: 'Only authorized members can view this shared session.',
    run: (host, envelope) => host.memory.list(envelope),
  },
  {
    name: 'forget',
    usage: '<id or words>',
    description: 'forget such a fact',
    refusal: 'Only authorized members can change the memory of this chat.',
    run: (host, envelope, args) =>
      args
        ? host.memory.forget(envelope, args)
        : `Usage: ${host.prefixedCommand('/forget <id or words>')}`,
  },
];
