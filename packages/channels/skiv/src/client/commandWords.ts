// Everything that is said to the workspace's program `skiv`. Another version of it needs other words here, and
// nowhere else.
import type { SkivImSource, SkivImTarget } from './imEvents.ts';

/** Makes a command that writes harmless when it is repeated. */
const once = (uuid: string) => ['--uuid', uuid];
const JSON_FORMAT = ['--format', 'json'];

/**
 * Each function gives a list of separate arguments, not a line for a shell, so a text with spaces
 * or quotes remains one argument. The uuid comes from the caller: a repeated write can be
 * recognised only if the same one is passed again.
 */
export const COMMAND_WORDS = {
  profileArgs: (profile: string) => ['--profile', profile],
  listProfiles: () => ['auth', 'profile', 'list', ...JSON_FORMAT],
  findUser: (userId: string) => ['contact', 'user', 'get', '--user-id', userId, ...JSON_FORMAT],

  // The output is read line by line as it comes, hence a format of its own. A group 'c' adds
  // `--group c`; the other kinds have no id to give.
  followMessages: (source: SkivImSource) => [
    ...['event', 'consume', eventKey(source), '--format', 'compact'],
    ...(source.kind === 'group' ? ['--group', source.conversationId] : []),
  ],
  sendMessage: (target: SkivImTarget, text: string, uuid: string) => [
    ...['chat', 'message', 'send'],
    ...(target.kind === 'group'
      ? ['--group', target.conversationId]
      : ['--open-chimewell-id', target.openChimewellId]),
    ...['--text', text, ...once(uuid), ...JSON_FORMAT],
  ],
  // All three ids are required. A SkivImMessage has them, since readImMessage gives nothing when
  // one is missing.
  replyToMessage: (
    { conversationId, messageId, senderId }: QuotedMessage,
    text: string,
    uuid: string,
  ) => [
    ...['chat', 'message', 'reply', '--conversation-id', conversationId],
    ...['--ref-msg-id', messageId, '--ref-sender', senderId],
    ...['--text', text, ...once(uuid), ...JSON_FORMAT],
  ],
  // Only undefined leaves `--cursor` out, as for a first page; an empty string would be passed on.
  listMessages: ({ type, startTime, endTime, cursor }: HistoryPageRequest) => [
    ...[
      'chat',
      'message',
      'list',
      '--type',
      type,
      '--start-time',
      startTime,
      '--end-time',
      endTime,
    ],
    ...(cursor === undefined ? [] : ['--cursor', cursor]),
    ...JSON_FORMAT,
  ],
  changeReaction: (change: 'add' | 'remove', place: MessagePlace, name: string, uuid: string) => [
    ...['chat', 'message', 'reaction', change, '--conversation-id', place.conversationId],
    ...['--message-id', place.messageId, '--name', name, ...once(uuid), ...JSON_FORMAT],
  ],

  listTodos: (page: number, size: number) => [
    ...['todo', 'task', 'list', '--page', `${page}`, '--size', `${size}`],
    ...['--status', 'false', '--role-types', 'executor', ...JSON_FORMAT],
  ],
  readTodo: (taskId: string) => ['todo', 'task', 'get', '--task-id', taskId, ...JSON_FORMAT],
  commentTodo: (taskId: string, text: string, uuid: string) => [
    ...['todo', 'comment', 'add', '--task-id', taskId],
    ...['--text', text, ...once(uuid), ...JSON_FORMAT],
  ],

  readDocument: (documentId: string) => [
    ...['document', 'read', '--document-id', documentId, ...JSON_FORMAT],
  ],
  // Ids from readDocumentNotification cannot begin with a dash or contain white space, so they are
  // not mistaken for options.
  replyToComment: (documentId: string, commentKey: string, text: string, uuid: string) => [
    ...['document', 'comment', 'reply', '--document-id', documentId, '--comment-key', commentKey],
    ...['--text', text, ...once(uuid), ...JSON_FORMAT],
  ],
};

export interface MessagePlace {
  conversationId: string;
  messageId: string;
}

export interface QuotedMessage extends MessagePlace {
  senderId: string;
}

export interface HistoryPageRequest {
  /** Direct messages, or those that mention the account. */
  type: 'direct' | 'at';
  startTime: string;
  endTime: string;
  cursor?: string | undefined;
}

function eventKey({ kind }: SkivImSource): string {
  // Looks at own members only: a kind such as 'constructor' would otherwise find an inherited
  // function and get past the check below.
  const key = Object.hasOwn(EVENT_KEYS, kind) ? EVENT_KEYS[kind] : undefined;
  if (!key) throw new Error('Unsupported SKIV IM source.');
  return key;
}

/**
 * A new kind does not compile without its key here. Its events must also have their type in
 * IM_EVENT_TYPES, or parseSkivImEvent throws on them.
 */
const EVENT_KEYS: Readonly<Record<SkivImSource['kind'], string>> = {
  at: 'user_im_message_receive_at',
  direct: 'user_im_message_receive_o2o_all',
  'group-all': 'user_im_message_receive_group_all',
  group: 'user_im_message_receive_group',
};
