/*
 * Declares "tarn channel" and its subcommands for yargs. Each handler that does something imports
 * its module only when it runs, so parsing and help don't load the code behind the channels. The
 * handlers turn what yargs has parsed into plain strings and lists before passing it on, and the
 * modules report their own failures.
 */
import type { CommandModule } from 'yargs';

export const channelCommand: CommandModule = {
  command: 'channel',
  describe: 'Let people talk to the agent in their chats',
  builder: parser =>
    parser
      .command({
        command: 'start [names..]',
        describe: 'Connect the channels of the settings, all or those named, and stay',
        // Names are optional. Without them an empty list is passed on, which stands for all
        // channels.
        handler: async args => {
          const { startChannels } = await import('./channel/startCommand.ts');
          await startChannels(readNames(args['names']));
        },
      })
      .command({
        command: 'stop',
        describe: 'End the service that runs the channels',
        handler: async () => {
          const { stopChannels } = await import('./channel/stopCommand.ts');
          await stopChannels();
        },
      })
      .command({
        command: 'status',
        describe: 'Tell which channels run and how they are',
        handler: async () => {
          const { showChannelStatus } = await import('./channel/statusCommand.ts');
          showChannelStatus();
        },
      })
      .command({
        command: 'login <channel>',
        describe: 'Sign in the bot of a channel whose platform wants a code to be scanned',
        // yargs may hand over a name made of digits as a number, hence the String here and in the
        // handlers below.
        handler: async ({ channel }) => {
          const { loginChannel } = await import('./channel/loginCommand.ts');
          await loginChannel(String(channel));
        },
      })
      .command({
        command: 'pairing',
        describe: 'Let people in who have got a code',
        // A parser of its own, one level down: these commands are typed as "tarn channel pairing
        // list" and so on.
        builder: pairing =>
          pairing
            .command({
              command: 'list [channel]',
              describe: 'List who waits and who may talk to the agent',
              handler: async ({ channel }) => {
                const { listPairings } = await import('./channel/pairingCommand.ts');
                // Undefined has to stay undefined. As the text "undefined" it would be taken for a
                // channel name, and the list would be filtered by it.
                listPairings(channel === undefined ? undefined : String(channel));
              },
            })
            .command({
              command: 'approve <channel> <code>',
              describe: 'Let in who has got this code',
              handler: async ({ channel, code }) => {
                const { approvePairing } = await import('./channel/pairingCommand.ts');
                approvePairing(String(channel), String(code));
              },
            })
            .command({
              command: 'revoke <channel> <id>',
              describe: 'Shut out a person or a group again',
              // Keeps the id as it was typed. Parsed as a number, 1.50 would turn into 1.5 and
              // match nobody.
              builder: revoke => revoke.positional('id', { type: 'string' }),
              handler: async ({ channel, id }) => {
                const { revokePairing } = await import('./channel/pairingCommand.ts');
                revokePairing(String(channel), String(id));
              },
            })
            .demandCommand(1),
        // Has nothing to do, since demandCommand(1) makes yargs refuse "pairing" without a
        // subcommand.
        handler: () => {},
      })
      .command({
        command: 'worker',
        // Only a daemon starts it. The names of the channels stand behind the dashes.
        describe: false,
        handler: async args => {
          const { runChannelDaemonWorker } = await import(
            '../channels/worker/runChannelDaemonWorker.ts'
          );
          // yargs fills "--" only when its parser is set to do so ("populate--"); otherwise the
          // names count as ordinary arguments and this list is empty.
          await runChannelDaemonWorker(readNames(args['--']));
        },
      })
      .demandCommand(1),
  // Empty for the same reason as that of "pairing": a bare "tarn channel" is refused before.
  handler: () => {},
};

/**
 * Anything but an array, such as a missing argument, gives an empty list. Numbers among the names
 * become text, so 42 is passed on as "42".
 */
function readNames(given: unknown): string[] {
  return Array.isArray(given) ? given.map(String) : [];
}
