/** What the iLink bot API calls things. No such value stands anywhere else. */
export const DEFAULT_BASE_URL = 'https://ilinkai.weixin.qq.com';
export const CDN_URL = 'https://novac2c.cdn.weixin.qq.com/c2c';
export const ILINK_PROTOCOL_VERSION = '1.0.0';

export const MessageType = { USER: 1, BOT: 2 } as const;
export const MessageState = { FINISH: 2 } as const;
export const MessageItemType = { TEXT: 1, IMAGE: 2, VOICE: 3, FILE: 4, VIDEO: 5 } as const;
export const TypingStatus = { TYPING: 1, CANCEL: 2 } as const;
/** The kind of an upload, and how it is enciphered. */
export const UPLOAD_IMAGE = 1;
export const AES_ECB = 1;

/** The account has to sign in again. */
export const SESSION_EXPIRED = -14;
export const PASSING_ERRORS: readonly number[] = [-1, 45_011];
export const MAX_TEXT_CHARS = 4_000;
