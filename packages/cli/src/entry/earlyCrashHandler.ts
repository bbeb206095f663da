/**
 * In force from the first moment until there is a session, whose own handler also writes to its log.
 * What the report needs is loaded when it is needed.
 */
export function handleUncaughtException(thrown: unknown): void {
  import('./crashReport.ts').then(
    ({ reportCrash }) => reportCrash(thrown),
    () => process.exit(1),
  );
}
