import { WorkspaceGenerationClosedError } from '@tarn-code/acp-bridge/errors/serveErrors';

/** Ends the right of requests that were begun under a runtime which was replaced or removed since. */
export interface WorkspaceGenerationGuard {
  readonly isOpen: boolean;
  /** Called again after each `await`, before anything is changed. */
  assertOpen: () => void;
  close: () => void;
}

export function createWorkspaceGenerationGuard(): WorkspaceGenerationGuard {
  let isOpen = true;
  return {
    get isOpen() {
      return isOpen;
    },
    assertOpen() {
      if (!isOpen) throw new WorkspaceGenerationClosedError();
    },
    close() {
      isOpen = false;
    },
  };
}
