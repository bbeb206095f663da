import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { DaemonRecord } from '../answers/readAnswer.ts';
import type { DaemonSession } from '../answers/sessions.ts';
import { getNumber } from '../events/accessors.ts';
import {
  type DeviceFlowRecord,
  type DeviceFlowStates,
  updateMatchingFlow,
} from '../events/deviceFlowState.ts';
import type { DaemonUiEvent } from '../events/uiEvents.ts';

/** How a session stands, beside what was said in it. */
export interface SessionFacts {
  readonly title?: string | undefined;
  /** A turn runs. */
  readonly isWorking: boolean;
  readonly commands: readonly unknown[];
  /** What the user can choose, and what is chosen: "mode", "model", "reasoning_effort". */
  readonly configOptions: readonly ConfigOption[];
  /** How much of the conversation the model has read for its last answer. */
  readonly contextTokens?: number | undefined;
  /** By model, how much it can read at once. */
  readonly contextLimits: ReadonlyMap<string, number>;
  /** By prompt, the record of its last answer. */
  readonly answerRecords: ReadonlyMap<string, string>;
  /** Sign-ins with a code, which any client may have begun. */
  readonly signIns: DeviceFlowStates<SignIn>;
  /** What the user may want to say next. */
  readonly suggestion?: string | undefined;
  /** Another one says that the work tree has changed. */
  readonly gitStatus?: object | undefined;
}

export interface SignIn extends DeviceFlowRecord {
  status: 'pending' | 'authorized' | 'failed';
}

export interface ConfigOption {
  readonly id: string;
  readonly name: string;
  readonly currentValue: string;
  readonly options: readonly { value: string; name: string; description?: string }[];
}

export const NO_FACTS: SessionFacts = {
  isWorking: false,
  commands: [],
  configOptions: [],
  contextLimits: new Map(),
  answerRecords: new Map(),
  signIns: { flows: {} },
};

/** What a session tells of itself when it is opened. */
export function readFirstFacts(session: DaemonSession, state: DaemonRecord): SessionFacts {
  const { displayName, currentModelId, currentApprovalMode } = session;
  const facts = {
    ...NO_FACTS,
    title: displayName,
    configOptions: readConfigOptions(state),
    contextLimits: readContextLimits(state['models']),
  };
  return chooseOption(chooseOption(facts, 'model', currentModelId), 'mode', currentApprovalMode);
}

/** From 0 to 1: how full the model's context is. Nothing while that isn't known. */
export function getContextShare(facts: SessionFacts): number | undefined {
  const { contextTokens, contextLimits, configOptions } = facts;
  const model = configOptions.find(({ id }) => id === 'model')?.currentValue ?? '';
  const limit = contextLimits.get(model);
  return contextTokens && limit ? Math.min(1, contextTokens / limit) : undefined;
}

export function chooseOption(facts: SessionFacts, optionId: string, value?: string): SessionFacts {
  if (value === undefined) return facts;
  const configOptions = facts.configOptions.map(option =>
    option.id === optionId ? { ...option, currentValue: value } : option,
  );
  return { ...facts, configOptions };
}

/** The very same facts when the event tells nothing about them. */
export function reduceSessionFacts(facts: SessionFacts, event: DaemonUiEvent): SessionFacts {
  switch (event.type) {
    case 'user.text.delta':
      return event.promptId === undefined
        ? facts
        : { ...facts, isWorking: true, suggestion: undefined };
    case 'turn.completed': {
      if (event.neverRan) return facts;
      const { promptId, answerRecordId } = event;
      if (!promptId || !answerRecordId) return { ...facts, isWorking: false };
      const answerRecords = new Map(facts.answerRecords).set(promptId, answerRecordId);
      return { ...facts, isWorking: false, answerRecords };
    }
    case 'turn.failed':
      return { ...facts, isWorking: false };
    case 'assistant.usage':
      return event.parentToolCallId === undefined
        ? { ...facts, contextTokens: event.usage.inputTokens + event.usage.outputTokens }
        : facts;
    case 'auth.device_flow.started': {
      const { providerId, deviceFlowId } = event;
      const flows = { ...facts.signIns.flows, [providerId]: { deviceFlowId, status: 'pending' } };
      return { ...facts, signIns: { flows } as DeviceFlowStates<SignIn> };
    }
    case 'auth.device_flow.authorized':
      return endSignIn(facts, event, 'authorized');
    case 'auth.device_flow.failed':
    case 'auth.device_flow.cancelled':
      return endSignIn(facts, event, 'failed');
    case 'workspace.git.changed':
      return { ...facts, gitStatus: event };
    case 'followup.suggestion':
      return { ...facts, suggestion: event.suggestion };
    case 'session.metadata.changed':
      return { ...facts, title: event.displayName };
    case 'session.approval_mode.changed':
      return chooseOption(facts, 'mode', event.next);
    case 'session.fact':
      return READERS[event.fact]?.(facts, event.data) ?? facts;
    default:
      return facts;
  }
}

function endSignIn(
  facts: SessionFacts,
  { deviceFlowId, eventId }: { deviceFlowId: string; eventId?: number },
  status: SignIn['status'],
): SessionFacts {
  const signIns = updateMatchingFlow(facts.signIns, deviceFlowId, eventId, flow => ({
    ...flow,
    status,
    ...(eventId !== undefined && { lastSeenEventId: eventId }),
  }));
  return signIns ? { ...facts, signIns } : facts;
}

function readList(data: unknown, name: string): readonly unknown[] {
  const list = readMember(data, name);
  return Array.isArray(list) ? list : [];
}

function readContextLimits(models: unknown): ReadonlyMap<string, number> {
  return new Map(
    readList(models, 'availableModels').flatMap(model => {
      const id = readText(model, 'modelId');
      const limit = getNumber(readMember(model, '_meta'), 'contextLimit');
      return id && limit ? [[id, limit] as const] : [];
    }),
  );
}

function readConfigOptions(data: unknown): readonly ConfigOption[] {
  return readList(data, 'configOptions').filter(isConfigOption);
}

function isConfigOption(option: unknown): option is ConfigOption {
  return (
    isRecord(option) &&
    ['id', 'name', 'currentValue'].every(name => typeof option[name] === 'string') &&
    readList(option, 'options').every(
      choice => readText(choice, 'value') !== undefined && readText(choice, 'name') !== undefined,
    )
  );
}

type ReadFact = (facts: SessionFacts, data: unknown) => SessionFacts;

/** By the kind of the agent's update, or the type of the daemon's event. */
const READERS: Readonly<Record<string, ReadFact>> = {
  available_commands_update: (facts, data) => ({
    ...facts,
    commands: readList(data, 'availableCommands'),
  }),
  config_option_update: (facts, data) => ({ ...facts, configOptions: readConfigOptions(data) }),
  current_mode_update: (facts, data) =>
    chooseOption(facts, 'mode', readText(data, 'currentModeId')),
  session_info_update: (facts, data) => ({
    ...facts,
    title: readText(data, 'title') ?? facts.title,
  }),
  model_switched: (facts, data) => chooseOption(facts, 'model', readText(data, 'modelId')),
  session_snapshot: (facts, data) =>
    chooseOption(
      chooseOption(facts, 'model', readText(data, 'currentModelId')),
      'mode',
      readText(data, 'currentApprovalMode'),
    ),
};
