/*
 * Keeps one runner across drawings and draws again when its state changes.
 */
import { useState, useSyncExternalStore } from 'react';
import {
  ShellCommandRunner,
  type ShellCommandRunnerOptions,
  type UserShellState,
} from './shellCommandRunner.ts';

export interface UserShell extends UserShellState {
  runner: ShellCommandRunner;
}

export function useShellCommandRunner(options: ShellCommandRunnerOptions): UserShell {
  // Only the options of the first drawing reach the runner.
  const [runner] = useState(() => new ShellCommandRunner(options));
  const state = useSyncExternalStore(runner.state.subscribe, runner.state.get);
  return { ...state, runner };
}
