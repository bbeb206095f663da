/*
 * Turns a consent request into the question that is put to the user, followed by one labelled line
 * per item and a closing warning. The question depends on whether the source has changed, the
 * extension is updated or it is new.
 */
import type { ConsentItem, ConsentRequest } from '@tarn-code/core/extensions/install/consentItems';
import { t } from '../../i18n/translate.ts';
import { makeVisibleLine } from '../../text/visibleText.ts';

/** What the user agrees to, a line for each thing that will run. Nothing in it can hide. */
export function describeConsent({
  name,
  version,
  source,
  formerSource,
  isUpdate,
  items,
}: ConsentRequest): string {
  // Dropping empty parts keeps a stray space out of the title when there is no version.
  const title = [name, version].filter(Boolean).join(' ');
  const lines = items.map(({ kind, text }) => `- ${getLabel(kind)}: ${text}`);
  const getQuestion = () => {
    // A changed source is asked about first, even when isUpdate is set as well.
    if (formerSource !== undefined) {
      const places = { source, former: formerSource };
      return t('"{{name}}" now comes from {{source}}, and no longer from {{former}}:', {
        name: title,
        ...places,
      });
    }
    return isUpdate
      ? t('The new version of "{{name}}" brings more:', { name: title })
      : t('Install "{{name}}" from {{source}}?', { name: title, source });
  };
  // Lines are made visible before they are joined, so the line breaks added here stay.
  return [getQuestion(), ...lines, t('The code of its author will run with your rights.')]
    .map(makeVisibleLine)
    .join('\n');
}

function getLabel(kind: ConsentItem['kind']): string {
  switch (kind) {
    case 'server':
      return t('Tool server');
    case 'hook':
      return t('Hook');
    case 'agent':
      return t('Agent that works without asking');
    case 'skill':
      return t('Allowed by a skill');
    case 'language-server':
      return t('Language server');
    case 'setting':
      return t('Asks you for');
  }
}
