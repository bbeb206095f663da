import { nothing } from '../answers/readAnswer.ts';
import { route } from './route.ts';

export const terminalRoutes = {
  /** A shell on the daemon's machine. What is typed and written goes by `openTerminal`. */
  createWorkspaceTerminal: route(
    'POST /workspace/terminals',
    (size: { cols: number; rows: number; cwd?: string }) => ({
      body: size,
      feature: 'web_terminal',
    }),
  ),
  closeWorkspaceTerminal: route(
    'DELETE /workspace/terminals/:id',
    (terminalId: string) => ({ params: [terminalId] }),
    nothing(204, 404),
  ),
};
