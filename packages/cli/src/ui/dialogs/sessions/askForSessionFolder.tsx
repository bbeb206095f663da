import { t } from '../../../i18n/translate.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { askBeforeStart } from '../trust/askBeforeStart.tsx';
import { StartQuestion } from '../trust/StartQuestion.tsx';

/** Whether the user goes on in the folder of the session that he has named. */
export async function askForSessionFolder(folder: string): Promise<boolean> {
  const answer = await askBeforeStart<boolean>(props => (
    <StartQuestion
      {...props}
      title={t('This session belongs to another folder')}
      texts={[makeVisibleLine(folder)]}
      options={[
        { value: true, label: t('Yes, go on there') },
        { value: false, label: t('No (esc)') },
      ]}
      refusal={false}
    />
  ));
  return answer ?? false;
}
