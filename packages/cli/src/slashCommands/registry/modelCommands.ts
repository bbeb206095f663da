import type { Config } from '@tarn-code/core/config/config';
import type { ModelCommand } from '@tarn-code/core/config/valueTypes';
import { partToString } from '@tarn-code/core/engine/content/parts';
import { toCommandName } from '@tarn-code/core/skills/commandName';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import type { HistoryItemContent } from '../../ui/history/historyItem.ts';
import { parseSlashCommand } from '../model/parseSlashCommand.ts';
import { getCommandService } from './commandService.ts';
import { runSlashCommand } from './runSlashCommand.ts';

/** Finds a command for the model; nothing when it may not run one of that name. */
export async function findModelCommand(
  config: Config,
  settings: LoadedSettings,
  name: string,
): Promise<ModelCommand | undefined> {
  const service = await getCommandService(config);
  const wanted = toCommandName(name);
  const find = () =>
    service.getCommands().find(
      ({ kind, source, ...each }) =>
        // A prompt may have had to put its server's name before its own.
        kind === 'mcp-prompt' && [wanted, `${source}:${wanted}`].includes(each.name),
    );
  let command = find();
  if (!command) {
    // Its server may have connected after the list was made.
    await service.reload();
    command = find();
  }
  const { name: typed, source: serverName } = command ?? {};
  if (typed === undefined || serverName === undefined) return undefined;
  return {
    serverName,
    async run(args) {
      const line = `/${typed} ${args}`;
      // The name may belong to another server by now, and with the arguments also be that of a file: "deploy now".
      const { commandToExecute: meant } = parseSlashCommand(line, service.getCommands());
      const isJudged = meant?.kind === 'mcp-prompt' && meant.source === serverName;
      return isJudged ? runCommand(line, config, settings) : undefined;
    },
  };
}

/** Gives the text of its prompt, or what it has said instead. */
async function runCommand(
  line: string,
  config: Config,
  settings: LoadedSettings,
): Promise<string | { error: string } | undefined> {
  const items: HistoryItemContent[] = [];
  const outcome = await runSlashCommand(line, {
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
