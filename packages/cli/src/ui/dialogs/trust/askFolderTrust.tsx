import { Box, useApp } from 'ink';
import { type ReactNode, useEffect, useState } from 'react';
import type { TrustLevel } from '../../../config/trust/trustRules.ts';
import { startEarlyInputCapture } from '../../input/earlyInputCapture.ts';
import { showQuestion } from '../../renderer/showQuestion.tsx';
import { useTerminalSize } from '../../terminal/terminalSize.ts';
import { FolderTrustDialog } from './FolderTrustDialog.tsx';

/** Asks on a screen of its own, before there is a session. Nothing when the user leaves. */
export async function askFolderTrust(folder: string): Promise<TrustLevel | undefined> {
  let answer: TrustLevel | undefined;
  await showQuestion(
    <TrustScreen
      folder={folder}
      onAnswer={level => {
        answer = level;
      }}
    />,
    { leavesEarlyInput: true },
  );
  // The interface comes next, and what is typed until then is for it.
  if (answer !== undefined) startEarlyInputCapture();
  return answer;
}

interface TrustScreenProps {
  folder: string;
  onAnswer: (level: TrustLevel) => void;
}

function TrustScreen({ folder, onAnswer }: TrustScreenProps): ReactNode {
  const { exit } = useApp();
  const { columns, rows } = useTerminalSize();
  const [isOver, setIsOver] = useState(false);
  // Only now is the question gone from the screen, which stays as the last frame has left it.
  useEffect(() => {
    if (isOver) exit();
  }, [isOver, exit]);
  if (isOver) return <Box />;
  return (
    <FolderTrustDialog
      folder={folder}
      width={Math.min(MAX_WIDTH, columns)}
      // The line below it belongs to the cursor.
      height={rows - 1}
      onLeave={() => setIsOver(true)}
      onAnswer={level => {
        onAnswer(level);
        setIsOver(true);
      }}
    />
  );
}

const MAX_WIDTH = 100;
