import { failWith, inform } from '../model/answers.ts';
import type { CommandContext, SlashCommandResult } from '../model/slashCommand.ts';
import { type ResultItem, toResultText } from './resultTexts.ts';

/** The screen draws a result as an entry of its own; everywhere else it is the text of it. */
export function showResult(
  { ui, executionMode }: CommandContext,
  item: ResultItem,
): SlashCommandResult | undefined {
  if (executionMode === 'interactive') {
    ui.addItem(item, Date.now());
    return undefined;
  }
  const isFailure =
    item.type === 'insight_error' ||
    (item.type === 'doctor' && item.checks.some(({ status }) => status === 'fail'));
  return isFailure ? failWith(toResultText(item)) : inform(toResultText(item));
}
