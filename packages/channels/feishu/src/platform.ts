/** What the Feishu open platform calls things. No such value stands anywhere else. */
export const DEFAULT_ORIGIN = 'https://open.feishu.cn';
export const API_PATH = '/open-apis';
/** Gives the address of the long connection. */
export const LINE_PATH = '/callback/ws/endpoint';

export const FrameMethod = { CONTROL: 0, DATA: 1 } as const;
export const DEFAULT_PING_SECONDS = 120;

export const MESSAGE_EVENT = 'im.message.receive_v1';
export const CARD_EVENT = 'card.action.trigger';

/** They stand in the paths of requests. */
export const ID_PATTERN = /^[\w-]{1,128}$/;
/** With status 400 they mean what elsewhere is status 401. */
export const INVALID_TOKEN_CODES: ReadonlySet<unknown> = new Set([99991661, 99991663, 99991664]);
/** The longest text of a card, status included. */
export const MAX_CARD_CHARS = 20_000;
export const MAX_CARD_BYTES = 27_000;
export const MAX_MESSAGE_BYTES = 20_000;

/** Of users, and of chats. */
export type IdKind = 'open_id' | 'union_id' | 'user_id' | 'chat_id';

export function getIdKind(id: string): IdKind {
  const prefixes = { ou_: 'open_id', on_: 'union_id', oc_: 'chat_id' } as const;
  const found = Object.entries(prefixes).find(([prefix]) => id.startsWith(prefix));
  return found?.[1] ?? 'user_id';
}
