// Helpers down here have something to warn about but may not load the log, which stands above them.

export type WarningWriter = (tag: string, message: string, error?: unknown) => void;

/** Goes to the debug log, once that is loaded. */
export function warn(tag: string, message: string, error?: unknown): void {
  writer?.(tag, message, error);
}

export function setWarningWriter(value: WarningWriter | undefined): void {
  writer = value;
}

let writer: WarningWriter | undefined;
