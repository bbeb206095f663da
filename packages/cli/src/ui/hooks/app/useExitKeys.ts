import { useEffect, useRef, useState } from 'react';
import { type ExitKeyActions, handleExitKeyPress } from './exitKeys.ts';

export type ExitKey = 'Ctrl+C' | 'Ctrl+D';

/** Gives the handler, and the key that ends the session when it is pressed once more. */
export function useExitKeys(actions: ExitKeyActions): {
  press: (key: ExitKey) => void;
  pressedKey: ExitKey | undefined;
} {
  const [pressedKey, setPressedKey] = useState<ExitKey>();
  // Two presses may come between two drawings.
  const pressed = useRef<ExitKey>(undefined);
  const timer = useRef<NodeJS.Timeout>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const press = (key: ExitKey) => {
    const setPressed = (isPressed: boolean) => {
      pressed.current = isPressed ? key : undefined;
      setPressedKey(pressed.current);
    };
    handleExitKeyPress(pressed.current === key, setPressed, timer, actions);
  };
  return { press, pressedKey };
}
