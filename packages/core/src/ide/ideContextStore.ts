/** A file that the user has open in the editor. */
export interface OpenFile {
  path: string;
  isActive?: boolean;
  /** Both count from 1. */
  cursor?: { line: number; character: number };
  selectedText?: string;
}

/** What the companion in the user's editor last reported. */
export interface IdeContext {
  workspaceState?: {
    openFiles?: OpenFile[];
    /** The editor's own verdict on its workspace; absent when it gives none. */
    isTrusted?: boolean;
  };
}

let current: IdeContext | undefined;

/** One for the whole process. Empty while no editor is connected. */
export const ideContextStore = {
  get: (): IdeContext | undefined => current,
  set(context: IdeContext): void {
    current = context;
  },
  clear(): void {
    current = undefined;
  },
};
