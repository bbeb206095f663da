import type { ProcessKind } from './lockRecord.ts';

export type SessionWriterErrorKind = keyof typeof KINDS;

/** Clients of the agent protocol recognise a writer error by its code and kind together. */
const KINDS = {
  session_writer_conflict: {
    rpcCode: -32010,
    text: 'This session is already open in another Tarn process.',
  },
  session_writer_lost: {
    rpcCode: -32011,
    text: 'Write ownership for this session was lost.',
  },
  session_transcript_changed: {
    rpcCode: -32012,
    text: 'The session transcript changed outside its active writer.',
  },
  session_writer_unavailable: {
    rpcCode: -32013,
    text: 'Session write ownership could not be verified.',
  },
} as const;

/** Why a session can't be written to. */
export abstract class SessionWriterError extends Error {
  abstract readonly errorKind: SessionWriterErrorKind;
  abstract readonly httpStatus: number;

  get rpcCode(): number {
    return KINDS[this.errorKind].rpcCode;
  }

  /** The same for each error of a kind, whatever more its message says. */
  get kindText(): string {
    return KINDS[this.errorKind].text;
  }
}

/** Another process has the session open. */
export class SessionWriterConflictError extends SessionWriterError {
  override name = 'SessionWriterConflictError';
  readonly errorKind = 'session_writer_conflict';
  readonly httpStatus = 409;
  readonly ownerKind: ProcessKind;

  constructor(ownerKind: ProcessKind = 'unknown') {
    super(KINDS.session_writer_conflict.text);
    this.ownerKind = ownerKind;
  }
}

/** The own lock is gone, or another one has taken its place. */
export class SessionWriterLostError extends SessionWriterError {
  override name = 'SessionWriterLostError';
  readonly errorKind = 'session_writer_lost';
  readonly httpStatus = 409;

  constructor() {
    super(KINDS.session_writer_lost.text);
  }
}

export class SessionTranscriptChangedError extends SessionWriterError {
  override name = 'SessionTranscriptChangedError';
  readonly errorKind = 'session_transcript_changed';
  readonly httpStatus = 409;

  constructor() {
    super(KINDS.session_transcript_changed.text);
  }
}

/** The owner of the session is unknown: the file system fails, or doesn't say enough. */
export class SessionWriterUnavailableError extends SessionWriterError {
  override name = 'SessionWriterUnavailableError';
  readonly errorKind = 'session_writer_unavailable';
  readonly httpStatus = 503;

  constructor(
    message: string = KINDS.session_writer_unavailable.text,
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
