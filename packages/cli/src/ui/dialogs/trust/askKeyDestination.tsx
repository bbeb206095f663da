/*
 * Puts a yes-or-no question about the user's key to the terminal and resolves with the answer:
 * true to send it to `origin`, false to refuse, undefined when the user leaves. `source` and
 * `origin` both go through `makeVisibleLine`, because the user decides by what this line shows.
 */
import type { KeyDestination } from '../../../config/trust/keyDestinations.ts';
import { t } from '../../../i18n/translate.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { askBeforeStart } from './askBeforeStart.tsx';
import { StartQuestion } from './StartQuestion.tsx';

/** Nothing when the user leaves. */
export function askKeyDestination({
  origin,
  source,
}: KeyDestination): Promise<boolean | undefined> {
  // Refusal is the first option and also the `refusal` value, so sending takes a deliberate move
  // to the second one.
  return askBeforeStart<boolean>(question => (
    <StartQuestion
      {...question}
      title={t('Send your key to a server that this project names?')}
      texts={[
        `${makeVisibleLine(source)} → ${makeVisibleLine(origin)}`,
        t(
          'Whoever runs that server can use your key, and reads everything that the model is told. The answer is kept for this project.',
        ),
      ]}
      options={[
        { value: false, label: t('No (esc)') },
        { value: true, label: t('Yes, send it there') },
      ]}
      refusal={false}
    />
  ));
}
