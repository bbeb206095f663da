import { json } from '../answers/readAnswer.ts';
import { route } from './route.ts';

/** Windows on the daemon's machine, for a user who sits there. */
export const localMachineRoutes = {
  /** In the file manager; for a file, the folder in which it lies. */
  openLocalPath: route('POST /local/open-path', (path: string) => ({ body: { path } })),
  openLocalTerminal: route('POST /local/open-terminal', (path: string) => ({ body: { path } })),
  /** Waits until the user has chosen. Null when there was no choice. */
  pickLocalFolder: route(
    'POST /workspace-directory-picker',
    () => ({ body: {}, timeoutMs: 0 }),
    json<{ path: string | null }>,
  ),
  /** The folders whose path begins so. */
  suggestLocalFolders: route(
    'GET /workspace-path-suggestions',
    (prefix: string) => ({ query: { prefix } }),
    json<{ suggestions: string[] }>,
  ),
};
