/** What travels in the `_meta` of requests and answers, beside what the protocol knows. */
export const DAEMON_META_KEYS = {
  channelDelivery: 'tarn.daemon.channelDelivery',
  invocation: 'tarn.daemon.invocation',
  /** The proof of a parent that started the agent itself. */
  parentCapability: 'tarn.daemon.parentCapability',
  promptDisplayText: 'tarn.daemon.promptDisplayText',
  restoreAskUserQuestion: 'tarn.daemon.restoreAskUserQuestion',
  traceparent: 'tarn.daemon.traceparent',
  tracestate: 'tarn.daemon.tracestate',
} as const;

export const SESSION_META_KEYS = {
  continuation: 'tarn.session.continuation',
  initializationDeadline: 'tarn.session.initializationDeadline',
  loadReplay: 'tarn.session.loadReplay',
  loadReplayPageSize: 'tarn.session.loadReplayPageSize',
  persistReasoningSelection: 'tarn.session.persistReasoningSelection',
  reasoningSelectionPersisted: 'tarn.session.reasoningSelectionPersisted',
  /** The id that the client wants for a new session. */
  sessionId: 'tarn.session.id',
  source: 'tarn.session.source',
} as const;

/** On the answer to a prompt: from where the session can be forked. */
export const BRANCH_POINT_META_KEY = 'tarn.branchPoint';

/** Holds the secret by which an agent knows the parent that started it. */
export const PARENT_CAPABILITY_ENV = 'TARN_ACP_PARENT_CAPABILITY';
