import type { ChannelEnvelope } from '../inbound/envelope.ts';

/** What the commands of every channel need of it. */
export interface CommandHost {
  prefixedCommand(command: string): string;
  beginAnew(envelope: ChannelEnvelope): Promise<void>;
  cancel(envelope: ChannelEnvelope): Promise<boolean>;
}

/** Gives the reply. */
export type CommandHandler = (envelope: ChannelEnvelope, host: CommandHost) => Promise<string>;

const beginAnew: CommandHandler = async (envelope, host) => {
  await host.beginAnew(envelope);
  return 'This is a new conversation. What can I do for you?';
};

/** The agent doesn't see them, so they work while it hangs. */
export const SHARED_COMMANDS: ReadonlyMap<string, CommandHandler> = new Map<string, CommandHandler>(
  [
    [
      'help',
      async (_envelope, host) =>
        [
          'Write what you want to have done, and I work on it.',
          '',
          `${host.prefixedCommand('/new')} - begin a new conversation`,
          `${host.prefixedCommand('/cancel')} - stop what I am doing`,
          `${host.prefixedCommand('/help')} - show this`,
        ].join('\n'),
    ],
    ['new', beginAnew],
    ['clear', beginAnew],
    ['reset', beginAnew],
    [
      'cancel',
      async (envelope, host) =>
        (await host.cancel(envelope)) ? 'I have stopped.' : 'There is nothing to stop.',
    ],
  ],
);
