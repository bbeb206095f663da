/*
 * Answers with the help dialog on a screen, and elsewhere with the available commands as plain
 * text. For the text, the grouped commands are rendered to lines without a width limit, and each
 * line is then turned into a string.
 */
import type { CommandAction } from '../model/slashCommand.ts';
import { getAvailableCommands } from '../registry/commandService.ts';
import { type CommandHelpLine, groupCommands, renderCommandLines } from './commandHelpLines.ts';

export const help: CommandAction = async ({ services, executionMode, abortSignal }) => {
  if (executionMode === 'interactive') return { type: 'dialog', dialog: 'help' };
  const commands = await getAvailableCommands(services.config, abortSignal, executionMode);
  const groups = [...groupCommands(commands, false), ...groupCommands(commands, true)];
  // Whoever reads it can wrap it, but not bring back what was cut off.
  const lines = renderCommandLines(groups, Number.POSITIVE_INFINITY);
  return { type: 'message', messageType: 'info', content: lines.map(toText).join('\n') };
};

function toText(line: CommandHelpLine): string {
  switch (line.type) {
    case 'blank':
      return '';
    case 'group':
      return `${line.text} (${line.count})`;
    case 'signature':
      // A signature with an empty meta would end in a space, which the trim takes off.
      return ` ${line.text} ${line.meta}`.trimEnd();
    default:
      return `    ${line.text}`;
  }
}
