type WarningListener = (warning: Error) => void;

/** Keeps the runtime's remarks about our libraries away from users, who can't do anything about them. */
export function initializeWarningHandler(isDebug: boolean): void {
  if (isInstalled) return;
  isInstalled = true;
  const listeners = process.listeners('warning');
  process.removeAllListeners('warning');
  process.on('warning', createWarningFilter(listeners, isDebug));
}

let isInstalled = false;

export function createWarningFilter(
  listeners: readonly WarningListener[],
  isDebug: boolean,
): WarningListener {
  return warning => {
    if (!isDebug && SUPPRESSED_WARNINGS.has(warning.name)) return;
    for (const listener of listeners) {
      try {
        listener.call(process, warning);
      } catch {
        // The others want to hear of it all the same.
      }
    }
  };
}

const SUPPRESSED_WARNINGS: ReadonlySet<string> = new Set([
  'DeprecationWarning',
  'ExperimentalWarning',
  // The machine has no cloud account, which the failed request says better.
  'MetadataLookupWarning',
]);
