export type SessionWriterErrorKind = keyof typeof RPC_CODES;

/** Clients of the agent protocol recognise a writer error by its code and kind together. */
const RPC_CODES = {
  session_writer_conflict: -32010,
  session_writer_lost: -32011,
  session_transcript_changed: -32012,
  session_writer_unavailable: -32013,
} as const;

/** Why a session can't be written to. */
export abstract class SessionWriterError extends Error {
  abstract readonly errorKind: SessionWriterErrorKind;
  abstract readonly httpStatus: number;

  get rpcCode(): number {
    return RPC_CODES[this.errorKind];
  }
}

/** Somebody else has the session open. */
export class SessionWriterConflictError extends SessionWriterError {
  override name = 'SessionWriterConflictError';
  readonly errorKind = 'session_writer_conflict';
  readonly httpStatus = 409;

  constructor() {
    super('This session is already open in another Tarn process.');
  }
}

/** The own lock is gone, or another one has taken its place. */
export class SessionWriterLostError extends SessionWriterError {
  override name = 'SessionWriterLostError';
  readonly errorKind = 'session_writer_lost';
  readonly httpStatus = 409;

  constructor() {
    super('Write ownership for this session was lost.');
  }
}

export class SessionTranscriptChangedError extends SessionWriterError {
  override name = 'SessionTranscriptChangedError';
  readonly errorKind = 'session_transcript_changed';
  readonly httpStatus = 409;

  constructor() {
    super('The session transcript changed outside its active writer.');
  }
}

/** Nobody can tell who owns the session: the file system fails, or doesn't say enough. */
export class SessionWriterUnavailableError extends SessionWriterError {
  override name = 'SessionWriterUnavailableError';
  readonly errorKind = 'session_writer_unavailable';
  readonly httpStatus = 503;

  constructor(
    message = 'Session write ownership could not be verified.',
    options: { cause?: unknown } = {},
  ) {
    super(message, options);
  }
}

export class SessionTranscriptIdentityUnavailableError extends SessionWriterUnavailableError {
  override name = 'SessionTranscriptIdentityUnavailableError';

  constructor(options: { cause?: unknown } = {}) {
    super('Session transcript identity could not be verified on this filesystem.', {
      cause:
        options.cause ??
        new Error(
          'The session transcript filesystem does not provide a verifiable inode identity (ino=0).',
        ),
    });
  }
}

export function createUnavailableError(cause: unknown): SessionWriterUnavailableError {
  return new SessionWriterUnavailableError(undefined, {
    cause: typeof cause === 'string' ? new Error(cause) : cause,
  });
}

/** Lets writer errors pass and reports every other failure as unavailable. */
export async function orUnavailable<T>(work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    throw error instanceof SessionWriterError ? error : createUnavailableError(error);
  }
}
