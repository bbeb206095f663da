export interface ApiActivity {
  errors: number;
  retries: number;
}

/** Counts failed and repeated model requests between two reports. */
export class ApiActivityTracker {
  private activity: ApiActivity = { errors: 0, retries: 0 };

  recordError(): void {
    this.activity.errors += 1;
  }

  recordRetry(): void {
    this.activity.retries += 1;
  }

  /** For the one periodic report of the process: a second caller would take half of the counts. */
  drain(): ApiActivity {
    const drained = this.activity;
    this.activity = { errors: 0, retries: 0 };
    return drained;
  }
}

export const apiActivityTracker = new ApiActivityTracker();
