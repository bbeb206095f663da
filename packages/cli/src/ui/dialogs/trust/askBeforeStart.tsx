import { type ReactNode, useEffect, useState } from 'react';
import { startEarlyInputCapture } from '../../input/earlyInputCapture.ts';
import { Box, useApp } from '../../renderer/elements.ts';
import { showQuestion } from '../../renderer/showQuestion.tsx';
import { useTerminalSize } from '../../terminal/terminalSize.ts';

export interface QuestionProps<Answer> {
  width: number;
  /** All rows that it may take. */
  height: number;
  onAnswer: (answer: Answer) => void;
  /** The user wants to get away from here. */
  onLeave: () => void;
}

/** Asks on a screen of its own, before there is a session. Nothing when the user leaves. */
export async function askBeforeStart<Answer>(
  renderQuestion: (props: QuestionProps<Answer>) => ReactNode,
): Promise<Answer | undefined> {
  let answer: Answer | undefined;
  const keep = (given: Answer) => {
    answer = given;
  };
  await showQuestion(
    <QuestionScreen
      renderQuestion={(size, close) =>
        renderQuestion({
          ...size,
          onLeave: close,
          onAnswer: given => {
            keep(given);
            close();
          },
        })
      }
    />,
    { leavesEarlyInput: true },
  );
  // The interface comes next, and what is typed until then is for it.
  if (answer !== undefined) startEarlyInputCapture();
  return answer;
}

interface QuestionScreenProps {
  renderQuestion: (
    size: Pick<QuestionProps<unknown>, 'width' | 'height'>,
    close: () => void,
  ) => ReactNode;
}

function QuestionScreen({ renderQuestion }: QuestionScreenProps): ReactNode {
  const { exit } = useApp();
  const { columns, rows } = useTerminalSize();
  const [isOver, setIsOver] = useState(false);
  // Only now is the question gone from the screen, which stays as the last frame has left it.
  useEffect(() => {
    if (isOver) exit();
  }, [isOver, exit]);
  if (isOver) return <Box />;
  return renderQuestion(
    // The line below it belongs to the cursor.
    { width: Math.min(MAX_WIDTH, columns), height: rows - 1 },
    () => setIsOver(true),
  );
}

const MAX_WIDTH = 100;
