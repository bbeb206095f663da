import { RECORD_ID_META_KEY } from '@tarn-code/core/sessions/updates/recordIdKey';

/** What travels in the `_meta` of requests and answers, beside what the protocol knows. */
export const DAEMON_META_KEYS = {
  /** Sent with `initialize`: how often the daemon wants to hear of active work. */
  activeWorkIntervalMs: 'tarn.daemon.activeWorkIntervalMs',
  /** On the answer to `initialize`: what the reports about active work may name. */
  activeWorkCategories: 'tarn.daemon.activeWorkCategories',
  /** With a prompt that holds files: under which names the daemon keeps them. */
  attachmentReferences: 'tarn.daemon.attachmentReferences',
  channelDelivery: 'tarn.daemon.channelDelivery',
  /** The proof that a prompt comes from the process that holds the chats of the workspace. */
  channelPromptAuthorization: 'tarn.daemon.channelPromptAuthorization',
  invocation: 'tarn.daemon.invocation',
  /** The proof of a parent that started the agent itself. */
  parentCapability: 'tarn.daemon.parentCapability',
  promptDisplayText: 'tarn.daemon.promptDisplayText',
  /** With a prompt of a chat: the agent names it when it asks something for that prompt. */
  promptId: 'tarn.daemon.promptId',
  restoreAskUserQuestion: 'tarn.daemon.restoreAskUserQuestion',
  /**
   * On the text of a file: a tool of the agent writes it, under its user's permissions, over bytes of
   * this hash. Empty when there was no file.
   */
  toolWrite: 'tarn.daemon.toolWrite',
  /** With a prompt that a model has written: it is no command of the user, and opens no files. */
  writtenByAgent: 'tarn.daemon.writtenByAgent',
  traceparent: 'tarn.daemon.traceparent',
  tracestate: 'tarn.daemon.tracestate',
} as const;

/** Sent with `initialize`. */
export const CLIENT_META_KEYS = {
  /** The methods to the client, by name, that this one answers. */
  offers: 'tarn.client.offers',
} as const;

export const SESSION_META_KEYS = {
  continuation: 'tarn.session.continuation',
  hideInheritedHistory: 'tarn.session.hideInheritedHistory',
  initializationDeadline: 'tarn.session.initializationDeadline',
  loadReplay: 'tarn.session.loadReplay',
  loadReplayPageSize: 'tarn.session.loadReplayPageSize',
  /** The folder that the daemon has made for the session. */
  managedConversation: 'tarn.session.managedConversation',
  /** On an update of the history: from which record of the transcript it comes. */
  recordId: RECORD_ID_META_KEY,
  /** With a change of the mode: write it into the settings of the project. */
  persistApprovalMode: 'tarn.session.persistApprovalMode',
  persistReasoningSelection: 'tarn.session.persistReasoningSelection',
  /** With a change of the mode: whether to plan before working in it. */
  planMode: 'tarn.session.planMode',
  reasoningSelectionPersisted: 'tarn.session.reasoningSelectionPersisted',
  /** The id that the client wants for a new session. */
  sessionId: 'tarn.session.id',
  source: 'tarn.session.source',
  /** In a request: the session shall have a worktree of its own. In an answer: where that is. */
  worktree: 'tarn.session.worktree',
} as const;

/** In the record about the source of a session: the daemon looks after its folder. */
export const DAEMON_OWNED_STANDALONE_CREATION_KEY = 'daemonOwnedStandaloneCreation';

/** On the answer to a prompt: from where the session can be forked. */
export const BRANCH_POINT_META_KEY = 'tarn.branchPoint';

/** Holds the secret by which an agent knows the parent that started it. */
export const PARENT_CAPABILITY_ENV = 'TARN_ACP_PARENT_CAPABILITY';

/** In the configuration of a tool server that is added at run time: the client hosts it itself. */
export const CLIENT_MCP_CONFIG_FLAG = 'clientMcpOverWs';
