import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { DaemonUiEvent } from '../events/uiEvents.ts';

/** How a session stands, beside what was said in it. */
export interface SessionFacts {
  readonly title?: string | undefined;
  /** A turn runs. */
  readonly isWorking: boolean;
  readonly commands: readonly unknown[];
  readonly modelId?: string | undefined;
  readonly approvalMode?: string | undefined;
  /** What the user can choose, and what is chosen: effort among it. */
  readonly configOptions: readonly unknown[];
  /** How much of the conversation the model has read for its last answer. */
  readonly contextTokens?: number | undefined;
  /** What the user may want to say next. */
  readonly suggestion?: string | undefined;
}

export const NO_FACTS: SessionFacts = { isWorking: false, commands: [], configOptions: [] };

/** The very same facts when the event tells nothing about them. */
export function reduceSessionFacts(facts: SessionFacts, event: DaemonUiEvent): SessionFacts {
  switch (event.type) {
    case 'user.text.delta':
      return event.promptId === undefined
        ? facts
        : { ...facts, isWorking: true, suggestion: undefined };
    case 'turn.completed':
      return event.neverRan ? facts : { ...facts, isWorking: false };
    case 'turn.failed':
      return { ...facts, isWorking: false };
    case 'assistant.usage':
      return event.parentToolCallId === undefined
        ? { ...facts, contextTokens: event.usage.inputTokens + event.usage.outputTokens }
        : facts;
    case 'followup.suggestion':
      return { ...facts, suggestion: event.suggestion };
    case 'session.metadata.changed':
      return { ...facts, title: event.displayName };
    case 'session.approval_mode.changed':
      return { ...facts, approvalMode: event.next };
    case 'session.fact': {
      const told = READERS[event.fact]?.(event.data);
      if (!told) return facts;
      const known = Object.entries(told).filter(([, value]) => value !== undefined);
      return { ...facts, ...Object.fromEntries(known) };
    }
    default:
      return facts;
  }
}

const readList = (data: unknown, name: string): readonly unknown[] => {
  const list = readMember(data, name);
  return Array.isArray(list) ? list : [];
};

/** By the kind of the agent's update, or the type of the daemon's event. */
const READERS: Readonly<Record<string, (data: unknown) => Partial<SessionFacts>>> = {
  available_commands_update: data => ({ commands: readList(data, 'availableCommands') }),
  config_option_update: data => ({ configOptions: readList(data, 'configOptions') }),
  current_mode_update: data => ({ approvalMode: readText(data, 'currentModeId') }),
  session_info_update: data => ({ title: readText(data, 'title') }),
  model_switched: data => ({ modelId: readText(data, 'modelId') }),
  session_snapshot: data => ({
    modelId: readText(data, 'currentModelId'),
    approvalMode: readText(data, 'currentApprovalMode'),
  }),
};
