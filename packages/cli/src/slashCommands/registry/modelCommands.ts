import type { Config } from '@tarn-code/core/config/config';
import { partToString } from '@tarn-code/core/engine/content/parts';
import { toCommandName } from '@tarn-code/core/skills/commandName';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import type { HistoryItemContent } from '../../ui/history/historyItem.ts';
import { getCommandService } from './commandService.ts';
import { runSlashCommand } from './runSlashCommand.ts';

/** Runs a command for the model and gives its text; nothing when it may not run one of that name. */
export async function runModelCommand(
  config: Config,
  settings: LoadedSettings,
  name: string,
  args = '',
): Promise<string | { error: string } | undefined> {
  const service = await getCommandService(config);
  const wanted = toCommandName(name);
  const find = () =>
    service.getCommands().find(
      ({ kind, modelInvocable, source, ...each }) =>
        // Skills have a tool of their own. A prompt may have had to put its server's name before its own.
        kind !== 'skill' && modelInvocable && [wanted, `${source}:${wanted}`].includes(each.name),
    );
  let command = find();
  if (!command) {
    // Its server may have connected after the list was made.
    await service.reload();
    command = find();
  }
  if (!command) return undefined;
  const items: HistoryItemContent[] = [];
  const outcome = await runSlashCommand(`/${command.name} ${args}`, {
    config,
    settings,
    mode: 'non_interactive',
    isUnasked: true,
    addItem: item => items.push(item),
  });
  if (outcome.kind === 'submit_prompt') return partToString(outcome.content);
  const texts = items.flatMap(item => ('text' in item && item.text ? [item.text] : []));
  const text = texts.join('\n');
  return items.some(({ type }) => type === 'error') ? { error: text } : text || undefined;
}
