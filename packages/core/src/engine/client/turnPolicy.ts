import type { Config } from '../../config/config.ts';
import { fireStopHook } from './turnHooks.ts';
import { addTurnReminders } from './turnReminders.ts';

/** In what a user's conversation differs from that of an agent who works for another one. */
export interface TurnPolicy {
  /** Prompts are typed: hooks judge them, memories are looked up, and the files are kept as they were. */
  hasUser: boolean;
  /** Answers of the model before the work ends; below zero there is no limit. */
  getMaxTurns: (config: Config) => number;
  addReminders: typeof addTurnReminders;
  /** Gives what is still to be done when the agent may not stop yet. */
  askBeforeStop: typeof fireStopHook;
}

export const SESSION_TURN_POLICY: TurnPolicy = {
  hasUser: true,
  getMaxTurns: config => config.getMaxSessionTurns(),
  addReminders: addTurnReminders,
  askBeforeStop: fireStopHook,
};
