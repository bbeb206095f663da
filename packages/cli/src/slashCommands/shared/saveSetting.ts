import type { Config } from '@tarn-code/core/config/config';
import { changeSettings } from '../../config/watchers/changeSettings.ts';
import type { CommandContext } from '../model/slashCommand.ts';

/** Saves a preference of the user. It counts at once; a failure to write is thrown. */
export async function saveSetting(
  { services: { settings }, ui }: CommandContext,
  config: Config,
  key: string,
  value: unknown,
): Promise<void> {
  const frontEnd = {
    notify: (type: 'info' | 'warning', text: string) => ui.addItem({ type, text }, Date.now()),
    reloadCommands: ui.reloadCommands,
  };
  await changeSettings({ config, settings, args: {} }, frontEnd, {
    scope: 'User',
    keys: [key],
    save: () => settings.setValues([{ scope: 'User', key, value }]),
  });
}
