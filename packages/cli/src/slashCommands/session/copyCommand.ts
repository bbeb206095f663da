/*
 * Copies an answer of the model, or one code block or formula of it, through the terminal screen.
 * The arguments are read in steps: first which answer, then whether a formula is meant, then
 * whether a code block is; with no words left, the whole answer goes.
 */
import type { Config } from '@tarn-code/core/config/config';
import { t } from '../../i18n/translate.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { parseLeadingMessageIndex, selectCodeBlock, selectLatexBlock } from './copySelection.ts';

export const copy: CommandAction = async ({ services: { config }, ui: { screen } }, args) => {
  if (!config || !screen) return undefined;
  const { messageIndex, subArgs } = parseLeadingMessageIndex(args);
  // Without a number this is `at(-1)`, the newest answer, and 2 gives `at(-2)`. Zero would give
  // the oldest, so it is refused below.
  const answer = listAnswers(config).at(-(messageIndex ?? 1));
  if (answer === undefined || messageIndex === 0) return failWith(t('There is no such answer.'));
  let selection = selectLatexBlock(answer, subArgs);
  // Only `undefined` passes on to the code blocks. `null` means a formula was asked for and not
  // found.
  if (selection === undefined) selection = selectCodeBlock(answer, subArgs);
  if (selection === null) return failWith(t('The answer has no such part, so nothing was copied.'));
  const text = selection?.content ?? answer;
  if (!screen.copyText(text)) {
    return failWith(
      t('This is too long for the clipboard of the terminal, so nothing was copied.'),
    );
  }
  return inform(t('Copied: {{what}}', { what: selection?.label ?? t('the whole answer') }));
};

/** As the model has written them, the oldest first. */
function listAnswers(config: Config): string[] {
  const history = config.getLlmClient()?.getHistoryShallow() ?? [];
  return history
    .filter(({ role }) => role === 'model')
    .map(({ parts = [] }) =>
      parts
        .flatMap(({ text, thought }) => (thought ? [] : (text ?? [])))
        .join('')
        .trim(),
    )
    .filter(Boolean);
}
