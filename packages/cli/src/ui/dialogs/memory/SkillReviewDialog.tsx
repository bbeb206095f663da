/*
 * Asks whether to keep a skill that the agent has written, with its manifest above three answers.
 * Answers from the list and from escape meet in `answer`, which wants the typing guard open and,
 * for `accept`, the consent of the `Reading` that the scrolled text shares. Accepting and
 * rejecting go to the memory manager before the dialog closes, while `later` just closes it. An
 * error keeps the dialog open and appears as its status.
 */
import type { PendingSkill } from '@tarn-code/core/memory/background/pendingSkills';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { type ReactNode, useMemo, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { Reading } from '../../../text/reading.ts';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { drawPlainText } from '../mcp/drawServer.ts';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import { useTypingGuard } from '../parts/useTypingGuard.ts';

/** Asks about the first of the skills. With the answer comes a new question about the others. */
export function SkillReviewDialog(props: DialogProps<'skillReview'>): ReactNode {
  // With an empty list there is no skill, and nothing is drawn.
  const [skill] = props.parameters.skills;
  // The key mounts a fresh question for another skill's name, so neither the reading nor a problem
  // carries over from the one before.
  return skill && <SkillQuestion key={skill.name} {...props} skill={skill} />;
}

type Answer = 'accept' | 'reject' | 'later';

function SkillQuestion({
  skill,
  session,
  parameters: { taskId },
  width,
  height,
  onClose,
  onPromptKey = () => {},
}: DialogProps<'skillReview'> & { skill: PendingSkill }): ReactNode {
  const [problem, setProblem] = useState<string>();
  // `takesKeys` gives or takes the focus of both parts, and `isOpen()` is asked once more when an
  // answer arrives, also for escape.
  const guard = useTypingGuard({ isActive: true, takesText: false, onPromptKey });
  const [reading] = useState(() => new Reading());
  // Kept between redraws, so that the file is not read again each time and the text stays put
  // under the reader.
  const text = useMemo(() => readManifest(skill), [skill]);
  const answer = async (action: Answer) => {
    // A refused answer is dropped and the question stays, to be answered again. Only `accept`
    // depends on the reading.
    if (!guard.isOpen() || (action === 'accept' && !reading.takesYes())) return;
    try {
      if (action !== 'later') {
        const manager = session.starting.config.getMemoryManager();
        await manager?.resolvePendingSkill(taskId, skill.name, action);
      }
      onClose();
    } catch (error) {
      setProblem(getErrorMessage(error));
    }
  };
  useKeypress(
    key => {
      if (keyMatchers.escape(key)) void answer('later');
    },
    { isActive: true },
  );
  // The list starts on its last entry, so Enter without moving leaves the skill undecided.
  const answers: Array<{ key: Answer; value: Answer; label: string }> = [
    { key: 'accept', value: 'accept', label: t('Keep it') },
    { key: 'reject', value: 'reject', label: t('Delete it') },
    { key: 'later', value: 'later', label: t('Decide later') },
  ];
  return (
    <DialogFrame
      title={t('The agent has written the skill {{name}}. Keep it?', { name: skill.name })}
      width={width}
      height={height}
      status={problem === undefined ? undefined : { text: problem, isError: true }}
      hints={describeKeys({ move: true, choose: true })}
    >
      {room => {
        // With 10 rows the answers get 3 and the text 7; with 5 rows they get 1 and 4, and the
        // list has to scroll.
        const answerRows = Math.max(1, Math.min(answers.length, room.rows - MIN_TEXT_ROWS));
        return (
          <>
            <ScrolledRows
              rows={drawPlainText(text, room.width)}
              height={Math.max(1, room.rows - answerRows)}
              isFocused={guard.takesKeys}
              reading={reading}
            />
            <RadioButtonSelect
              items={answers}
              initialIndex={answers.length - 1}
              maxRows={answerRows}
              isFocused={guard.takesKeys}
              onSelect={action => void answer(action)}
              leavesPageKeys
            />
          </>
        );
      }}
    </DialogFrame>
  );
}

/**
 * The text keeps this many rows as long as one is left for the answers.
 */
const MIN_TEXT_ROWS = 4;

/**
 * If the manifest cannot be read, the skill's description stands in for it, so that the question
 * can still be asked.
 */
function readManifest({ stagedManifestPath, description }: PendingSkill): string {
  try {
    return readRegularText(stagedManifestPath);
  } catch {
    return description;
  }
}
