/*
 * Signs in the bot of one configured channel through its plugin. The name is looked up in the
 * settings, the plugin for the channel's type is fetched, and its own login runs with ways to
 * print text and to show a scannable code. Whatever is thrown on the way ends in
 * failChannelCommand.
 */
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import {
  parseConfiguredChannels,
  readChannelEntries,
  selectChannelNames,
} from '../../channels/configuredChannels.ts';
import { getPlugin } from '../../channels/plugins/pluginRegistry.ts';
import { loadSettings } from '../../config/settings/settingsLoader.ts';
import { failChannelCommand } from './failCommand.ts';

/** `tarn channel login <channel>` */
export async function loginChannel(name: string): Promise<void> {
  const life = new AbortController();
  const stop = () => life.abort(new Error('Nobody has signed in.'));
  // While this listener stands, Ctrl-C no longer ends the process by itself. It aborts the signal,
  // and the plugin's login has to heed that.
  process.once('SIGINT', stop);
  try {
    const entries = readChannelEntries(loadSettings(process.cwd()));
    const names = selectChannelNames(entries, [name]);
    const [channel] = await parseConfiguredChannels(entries, names, process.cwd());
    const plugin = channel && (await getPlugin(channel.config.type));
    if (!channel || !plugin) return;
    if (!plugin.login) {
      throw new Error(`${plugin.displayName} needs no login: its bots have a token.`);
    }
    const { signal } = life;
    const { renderUnicodeCompact } = await import('uqr');
    const showCode = (address: string) =>
      writeStdoutLine(renderUnicodeCompact(address, { ecc: 'Q' }));
    const { config } = channel;
    await plugin.login({ name, config, signal, write: writeStdoutLine, showCode });
    writeStdoutLine(`Channel "${name}" is signed in.`);
  } catch (error) {
    failChannelCommand(error);
  } finally {
    // If no Ctrl-C came, the listener is still there and would swallow the next one.
    process.removeListener('SIGINT', stop);
  }
}
