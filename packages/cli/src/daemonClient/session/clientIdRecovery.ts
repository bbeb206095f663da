import { DaemonHttpError, isSessionLevelNotFound } from '../daemonClientErrors.ts';

/** Joins the session anew when the daemon has forgotten this client, and then repeats what was refused. */
export class ClientIdRecovery<Answer> {
  private readonly attachAgain: () => Promise<Answer>;
  private attaching: Promise<Answer> | undefined;
  private attachCount = 0;

  constructor(attachAgain: () => Promise<Answer>) {
    this.attachAgain = attachAgain;
  }

  /**
   * The daemon refuses before it does anything, so nothing runs twice. With `isPrompt`, a session that the
   * daemon has closed is opened again, too.
   */
  async run<Result>(call: () => Promise<Result>, { isPrompt = false } = {}): Promise<Result> {
    const { attachCount } = this;
    try {
      return await call();
    } catch (error) {
      const isForgotten = error instanceof DaemonHttpError && error.code === 'invalid_client_id';
      if (!isForgotten && !(isPrompt && isSessionLevelNotFound(error))) throw error;
      // Another call may have seen to it in the meantime.
      if (this.attachCount === attachCount) await this.attach();
      return call();
    }
  }

  /** Once for all who need it at the same time. */
  attach(): Promise<Answer> {
    this.attaching ??= this.attachAgain().then(
      answer => {
        this.attachCount++;
        this.attaching = undefined;
        return answer;
      },
      error => {
        this.attaching = undefined;
        throw error;
      },
    );
    return this.attaching;
  }
}
