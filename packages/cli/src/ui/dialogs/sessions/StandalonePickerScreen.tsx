import { type ReactNode, useEffect, useRef, useState } from 'react';
import { Box, useApp } from '../../renderer/elements.ts';
import { SessionPicker, type SessionPickerProps } from './SessionPicker.tsx';

type StandalonePickerScreenProps = Pick<
  SessionPickerProps,
  'sessionService' | 'onSelect' | 'onCancel' | 'currentBranch' | 'initialSessions'
>;

/** The picker as the only content of the toolkit, which it ends after the choice. */
export function StandalonePickerScreen({
  onSelect,
  onCancel,
  ...pickerProps
}: StandalonePickerScreenProps): ReactNode {
  const { exit } = useApp();
  const [isExiting, setIsExiting] = useState(false);
  const hasReported = useRef(false);
  // Only now is the picker gone from the screen, which stays as the last frame has left it.
  useEffect(() => {
    if (isExiting) exit();
  }, [isExiting, exit]);
  if (isExiting) return <Box />;

  const leaveAfter = (report: () => void) => {
    // A second key can come before the picker is gone.
    if (hasReported.current) return;
    hasReported.current = true;
    report();
    setIsExiting(true);
  };
  return (
    <SessionPicker
      {...pickerProps}
      onSelect={sessionId => leaveAfter(() => onSelect(sessionId))}
      onCancel={() => leaveAfter(onCancel)}
      centerSelection
      enablePreview
    />
  );
}
