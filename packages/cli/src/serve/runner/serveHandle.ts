/** A daemon whose address is open. */
export interface ServeHandle {
  url: string;
  workspaceCwd: string;
  /** Made because the address can be reached from outside, and the operator had set none. */
  generatedToken: string | undefined;
  /**
   * Completes when requests are answered; those that come earlier wait. Fails with
   * `RUNTIME_STARTUP_CANCELLED_MESSAGE` when the daemon was closed before.
   */
  runtimeReady: Promise<void>;
  /** Lets agents store their sessions, and ends all that the daemon has started. */
  close: () => Promise<void>;
  /** For an exit that waits for nothing. */
  killAllSync: () => void;
}
