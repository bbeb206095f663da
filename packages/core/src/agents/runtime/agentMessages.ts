/** The conversation of an agent, as people read it. */
import { hideUserPromptSubmitContext } from '../../hooks/promptContext.ts';
import type { LoopType } from '../../telemetry/events/toolEvents.ts';
import type { AgentEventEmitter, AgentTerminateMode } from './agentEvents.ts';

export interface AgentMessage {
  role: 'user' | 'assistant' | 'tool_call' | 'tool_result' | 'info' | 'warning' | 'error';
  content: string;
  thought?: true;
  /** Of a call and its result: `toolName`, and for the result `success`. */
  metadata?: Readonly<Record<string, unknown>>;
  /** Milliseconds since 1970. */
  timestamp: number;
}

/** Writes down what an agent is told, says and does. `add` also tells the view that shows them. */
export function followMessages(
  emitter: AgentEventEmitter,
  add: (message: Omit<AgentMessage, 'timestamp'>) => void,
): void {
  emitter.on('external_message', ({ kind, text }) =>
    add({
      role: kind === 'message' ? 'user' : 'info',
      content: hideUserPromptSubmitContext(text),
    }),
  );
  emitter.on('round_text', ({ text }) => {
    if (text.trim()) add({ role: 'assistant', content: text.trim() });
  });
  emitter.on('tool_call', ({ name, description }) =>
    add({ role: 'tool_call', content: description, metadata: { toolName: name } }),
  );
  emitter.on('tool_result', ({ name, success, error, resultDisplay }) => {
    const shown = typeof resultDisplay === 'string' ? resultDisplay : '';
    const metadata = { toolName: name, success };
    add({ role: 'tool_result', content: error ?? shown, metadata });
  });
}

/** What the user has to know of an end of the agent that is not the usual one. */
export function terminateModeMessage(
  mode: AgentTerminateMode,
  loopType?: LoopType,
): { level: 'warning' | 'error'; text: string } | undefined {
  switch (mode) {
    case 'MAX_TURNS':
      return { level: 'warning', text: 'Agent stopped: maximum turns reached.' };
    case 'TIMEOUT':
      return { level: 'warning', text: 'Agent stopped: time limit reached.' };
    case 'ERROR':
      return { level: 'error', text: 'Agent stopped due to an error.' };
    case 'LOOP_DETECTED': {
      const type = loopType ? ` (${loopType})` : '';
      return { level: 'error', text: `Agent stopped: duplicate tool-call loop detected${type}.` };
    }
    default:
      return undefined;
  }
}
