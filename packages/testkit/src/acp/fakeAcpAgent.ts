import { join } from 'node:path';
import { projectFolder } from '../projectFolder.ts';

export interface FakeAgentBehaviour {
  /** Answers `session/new` so late; with `only`, the one that comes as that, counted from 1. */
  newSession?: { afterMs: number; only?: number } | 'never';
  /** The same for `session/load`. It tells something of the session before it answers. */
  loadSession?: { afterMs: number; only?: number };
  /** Tells its daemon what keeps its sessions busy. */
  activeWork?: {
    /** A session is busy so often when it is to be closed only if it isn't. */
    busyTimes?: number;
    closeAfterMs?: number;
  };
  /** Comes in one piece with the answer to `session/new`: so many updates of the new session. */
  updatesWithNewSession?: number;
  /** What each prompt brings about before it is answered. */
  onPrompt?: {
    /** So many updates, each with so much text. */
    updates?: { count: number; bytes?: number };
    /** So many requests for permission at once. The answer tells how many were answered. */
    questions?: number;
    /** The size of the answer. */
    answerBytes?: number;
    says?: FakeAgentFault;
    /** The process ends without a word. */
    dies?: boolean;
  };
  /** What other methods are answered with, one after the other; the last answer stays. None: never. */
  answers?: Record<string, object[]>;
  ignoresSigterm?: boolean;
  /** Starts a process in a session of its own, and writes its id into this file. */
  helper?: string;
  /** Ends right at its start, and says so on standard error. */
  failsWith?: string;
}

export type FakeAgentFault = 'endless line' | 'no JSON' | 'unknown answer' | 'one id twice';

/** An agent that behaves badly on demand. It is started like the real one. */
export function createFakeAgent(behaviour: FakeAgentBehaviour = {}): {
  entryScript: string;
  args: string[];
} {
  return {
    entryScript: join(projectFolder, 'packages/testkit/src/acp/fakeAcpAgent.mjs'),
    args: [JSON.stringify(behaviour)],
  };
}
