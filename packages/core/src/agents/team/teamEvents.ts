import { EventEmitter } from 'node:events';

export interface TeamEvents {
  /** The last teammate has ended, and everything it had to say was told. */
  all_teammates_terminated: { timestamp: number };
  task_auto_claimed: {
    agentId: string;
    name: string;
    taskId: string;
    taskSubject: string;
    timestamp: number;
  };
}

export class TeamEventEmitter extends EventEmitter<{
  [Name in keyof TeamEvents]: [TeamEvents[Name]];
}> {}
