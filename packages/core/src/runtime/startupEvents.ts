/** Notes for the profile of the start. They go nowhere until the profiler asks for them. */
export type StartupEventRecorder = (name: string, attributes: Record<string, unknown>) => void;

export function recordStartupEvent(name: string, attributes: Record<string, unknown> = {}): void {
  recorder?.(name, attributes);
}

export function setStartupEventRecorder(value: StartupEventRecorder | undefined): void {
  recorder = value;
}

let recorder: StartupEventRecorder | undefined;
