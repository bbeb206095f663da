import type { IdeClient } from './ideClient.ts';

let current: IdeClient | undefined;

/** The client while an editor is connected, for those who would not load it themselves. */
export const connectedIde = {
  get: (): IdeClient | undefined => current,
  set(client: IdeClient | undefined): void {
    current = client;
  },
};
