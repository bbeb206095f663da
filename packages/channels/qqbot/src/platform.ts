/** What the QQ bot platform calls things. No such value stands anywhere else. */
export const TOKEN_URL = 'https://bots.qq.com/app/getAppAccessToken';
export const API_ORIGIN = 'https://api.sgroup.qq.com';
export const SANDBOX_API_ORIGIN = 'https://sandbox.api.sgroup.qq.com';
export const GATEWAY_DOMAIN = 'qq.com';

export const BIND_ORIGIN = 'https://q.qq.com';
/** The page that a scanned code opens. */
export const BIND_PAGE_PATH = '/bot/bind';
export const BindStatus = { COMPLETED: 2, EXPIRED: 3 } as const;

export const OpCode = {
  DISPATCH: 0,
  HEARTBEAT: 1,
  IDENTIFY: 2,
  RESUME: 6,
  RECONNECT: 7,
  INVALID_SESSION: 9,
  HELLO: 10,
  HEARTBEAT_ACK: 11,
} as const;

/** One bit stands for all three. */
export const Intent = {
  C2C_MESSAGE: 1 << 25,
  GROUP_AT_MESSAGE: 1 << 25,
  GROUP_MESSAGE: 1 << 25,
} as const;

export const USER_REPLY_MS = 60 * 60_000;
export const GROUP_REPLY_MS = 5 * 60_000;
/** How often one message may be answered. */
export const MAX_REPLIES = 4;
export const MAX_TEXT_CHARS = 2_000;
/** With its answers it always fits into as many messages as one may be answered by. */
export const MAX_QUESTION_CHARS = 3_600;
export const MESSAGE_TYPE_TEXT = 0;
/** An answer with the same number is there already. */
export const DUPLICATE_CODE = 40_054_005;
