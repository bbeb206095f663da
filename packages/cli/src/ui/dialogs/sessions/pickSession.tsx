import { startEarlyInputCapture } from '../../input/earlyInputCapture.ts';
import { showQuestion } from '../../renderer/showQuestion.tsx';
import { StandalonePickerScreen } from './StandalonePickerScreen.tsx';
import type { SessionSource } from './sessionSource.ts';

/** Lets the user choose a session before the interface starts. Nothing when they leave without one. */
export async function pickSession(
  sessionService: SessionSource,
  currentBranch?: string,
): Promise<string | undefined> {
  let picked: string | undefined;
  await showQuestion(
    <StandalonePickerScreen
      sessionService={sessionService}
      onSelect={sessionId => {
        picked = sessionId;
      }}
      onCancel={() => {}}
      {...(currentBranch && { currentBranch })}
    />,
  );
  // The interface comes next, and what is typed until then is for it.
  if (picked !== undefined) startEarlyInputCapture();
  return picked;
}
