/** How a bridge reports what it does. Without telemetry there is none, and the work just runs. */
export interface BridgeTelemetry {
  /** Gives what runs later work in the name of the request that is being answered now. */
  captureContext: () => <Result>(work: () => Result) => Result;
  withSpan: <Result>(
    name: string,
    attributes: Record<string, string>,
    work: () => Promise<Result>,
  ) => Promise<Result>;
  event: (name: string, attributes: Record<string, string | number>) => void;
  /** Names the trace that the agent goes on with. */
  readTraceparent: () => string | undefined;
}
