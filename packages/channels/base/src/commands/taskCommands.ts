import { getTarget } from '../inbound/envelope.ts';
import type { ChannelCommand } from './commandTable.ts';

/** Named tasks: several conversations of one member, side by side. */
export const TASK_COMMANDS: readonly ChannelCommand[] = [
  {
    name: 'sessions',
    usage: '[all]',
    description: 'list your tasks',
    isAvailable: ({ tasks }) => tasks !== undefined,
    run(host, envelope, args) {
      const wanted = args.toLowerCase();
      if (wanted !== '' && wanted !== 'all') {
        return `Usage: ${host.prefixedCommand('/sessions [all]')}`;
      }
      const isAll = wanted === 'all';
      const tasks = host.tasks?.list(getTarget(envelope), isAll) ?? [];
      if (tasks.length === 0) return isAll ? 'No named tasks.' : 'No open named tasks.';
      const lines = tasks.map(
        ({ name, status, isolation, active }) =>
          `${active ? '*' : '-'} ${name} (${status}, ${isolation})`,
      );
      return [isAll ? 'Tasks:' : 'Open tasks:', ...lines].join('\n');
    },
  },
  {
    name: 'session',
    usage: 'new|switch|close|reset <name>',
    description: 'work on several tasks side by side',
    isAvailable: ({ tasks }) => tasks !== undefined,
    async run(host, envelope, args) {
      const [action = '', name = '', ...others] = args.split(/\s+/);
      const target = getTarget(envelope);
      const { tasks } = host;
      const isIsolated =
        action.toLowerCase() === 'new' && others.join().toLowerCase() === 'worktree';
      if (tasks && isIsolated) {
        if (!host.getBridge().supportsWorktrees) {
          return 'Only in chats of `tarn serve` can a task have a worktree.';
        }
        await tasks.create(target, name, 'worktree');
        return `Your messages go to the new task "${name}", which works on files and a branch of its own.`;
      }
      if (tasks && name && others.length === 0) {
        switch (action.toLowerCase()) {
          case 'new':
            await tasks.create(target, name);
            return `Your messages go to the new task "${name}".`;
          case 'switch':
            await tasks.select(target, name);
            return `Your messages go to the task "${name}".`;
          case 'close':
            await tasks.close(target, name);
            return `The task "${name}" is closed.`;
          case 'reset':
            await tasks.reset(target, name);
            return `The task "${name}" begins anew.`;
        }
      }
      return `Usage: ${host.prefixedCommand('/session new|switch|close|reset <name>')}`;
    },
  },
];
