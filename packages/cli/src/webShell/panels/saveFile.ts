import { getNumber } from '../../daemonClient/events/accessors.ts';
import type { WorkspaceDaemonClient } from '../../daemonClient/workspaceDaemonClient.ts';
import { lastPart } from '../app/workspaces.ts';

/**
 * Brings a file of the project to the user's device. It is never opened here: a page that the agent has written could
 * do everything that this page can do.
 */
export async function saveFile(workspace: WorkspaceDaemonClient, path: string): Promise<void> {
  const parts: Uint8Array<ArrayBuffer>[] = [];
  let offset = 0;
  for (let size = 1; offset < size; ) {
    const answer = await workspace.readWorkspaceFileBytes(path, { offset });
    const part = Uint8Array.from(atob(String(answer['data'] ?? '')), each => each.charCodeAt(0));
    size = part.length > 0 ? (getNumber(answer, 'sizeBytes') ?? 0) : 0;
    offset += part.length;
    parts.push(part);
  }
  const url = URL.createObjectURL(new Blob(parts, { type: 'application/octet-stream' }));
  const link = document.createElement('a');
  link.href = url;
  link.download = lastPart(path);
  link.click();
  // Browsers begin to read it at once, but not in this moment.
  setTimeout(() => URL.revokeObjectURL(url), 60_000);
}
