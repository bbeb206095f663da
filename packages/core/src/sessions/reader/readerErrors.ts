/**
 * Gives the failures of reading a transcript separate classes, so that a caller can tell a missing
 * session from a changed file, an unknown record or something too large. Each builds its message
 * from the constructor arguments and also keeps them as fields, so nobody has to parse the text.
 * The classes check nothing themselves: whoever throws one has already compared the sizes or
 * looked for the record. The reader tests match parts of the messages, so a change of wording can
 * break them.
 */
export class SessionTranscriptNotFoundError extends Error {
  override name = 'SessionTranscriptNotFoundError';
  readonly code = 'session_transcript_not_found';
  readonly sessionId: string;

  constructor(sessionId: string) {
    super(`There is no transcript of session ${sessionId}.`);
    this.sessionId = sessionId;
  }
}

/** The version that a client reads is gone: the file was replaced, cut or deleted. */
export class SessionTranscriptSnapshotUnavailableError extends Error {
  override name = 'SessionTranscriptSnapshotUnavailableError';
  readonly sessionId: string;

  /**
   * When the file is gone at the time of reading, recordReads.ts takes this id from the file name.
   */
  constructor(sessionId: string) {
    super(`The transcript of session ${sessionId} is no longer the one that was read before.`);
    this.sessionId = sessionId;
  }
}

/**
 * It is about one record, while the session itself has a conversation that can be read.
 */
export class SessionTranscriptRecordNotFoundError extends Error {
  override name = 'SessionTranscriptRecordNotFoundError';
  readonly sessionId: string;
  readonly recordId: string;

  constructor(sessionId: string, recordId: string) {
    super(`The conversation of session ${sessionId} has no record ${recordId}.`);
    this.sessionId = sessionId;
    this.recordId = recordId;
  }
}

export class SessionTranscriptTooLargeError extends Error {
  override name = 'SessionTranscriptTooLargeError';
  readonly sessionId: string;
  /**
   * The size in bytes of the whole file version, not of one page.
   */
  readonly snapshotSize: number;
  readonly maxBytes: number;

  constructor(sessionId: string, snapshotSize: number, maxBytes: number) {
    super(
      `Transcript snapshot for session ${sessionId} is too large to index (${snapshotSize} bytes, max ${maxBytes} bytes)`,
    );
    this.sessionId = sessionId;
    this.snapshotSize = snapshotSize;
    this.maxBytes = maxBytes;
  }
}

/** Thrown by those who serve pages, when one became too long on its way to the client. */
export class SessionTranscriptPageTooLargeError extends Error {
  override name = 'SessionTranscriptPageTooLargeError';
  readonly sessionId: string;
  /**
   * Measured by the one who throws it, in the same unit as maxBytes.
   */
  readonly pageBytes: number;
  readonly maxBytes: number;

  constructor(sessionId: string, pageBytes: number, maxBytes: number) {
    super(
      `Transcript page for session ${sessionId} exceeds the page budget (${pageBytes} bytes, max ${maxBytes} bytes)`,
    );
    this.sessionId = sessionId;
    this.pageBytes = pageBytes;
    this.maxBytes = maxBytes;
  }
}
