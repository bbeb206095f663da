/** A file of the store can't be trusted. */
export class ExtensionStoreCorruptError extends Error {
  override name = 'ExtensionStoreCorruptError';
  readonly code = 'extension_store_corrupt';
}

/** Another process is changing the extensions. */
export class ExtensionStoreBusyError extends Error {
  override name = 'ExtensionStoreBusyError';
  readonly code = 'extension_store_busy';

  constructor(storeDir: string, cause?: unknown) {
    super(`Another process is changing the extensions in ${storeDir}. Try again later.`, { cause });
  }
}

/** The change does not fit what is installed. */
export class ExtensionConflictError extends Error {
  override name = 'ExtensionConflictError';
  readonly code = 'extension_conflict';
}

/** The record of an unfinished change names folders that are none of ours. */
export class UnsafeRecoveredJournalError extends Error {
  override name = 'UnsafeRecoveredJournalError';
  readonly code = 'extension_journal_unsafe';
}
