import { keepForWindow } from '../../config/sessionState.ts';
import { createDeferred, type Deferred } from '../../utils/async/deferred.ts';

/**
 * With the key for the next approval mode the user passes others, also the one that never asks. Until he has come
 * to rest, no call is judged by them.
 */
class ModePause {
  private rest: Deferred<void> | undefined;

  begin(): void {
    this.rest ??= createDeferred<void>();
  }

  end(): void {
    this.rest?.resolve();
    this.rest = undefined;
  }

  async wait(): Promise<void> {
    while (this.rest) await this.rest.promise;
  }
}

export const getModePause = keepForWindow(() => new ModePause());
