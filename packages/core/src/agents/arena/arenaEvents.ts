/*
 * Names what an arena announces and ties each name to its payload, so the compiler checks both
 * `emit` and `on`.
 */
import { EventEmitter } from 'node:events';
import type { ArenaModel } from './arenaFiles.ts';

export interface ArenaEvents {
  session_update: {
    sessionId: string;
    type: 'warning' | 'info';
    message: string;
    timestamp: number;
  };
  agent_start: {
    sessionId: string;
    agentId: string;
    model: ArenaModel;
    worktreePath: string;
    timestamp: number;
  };
  agent_error: { sessionId: string; agentId: string; error: string; timestamp: number };
}

export class ArenaEventEmitter extends EventEmitter<{
  /**
   * Node's typing expects the listener's arguments as a tuple, here with one payload.
   */
  [Name in keyof ArenaEvents]: [ArenaEvents[Name]];
}> {}
