import type { SessionView } from '../../../daemonClient/session/sessionView.ts';
import type { ToolBlock } from '../../../daemonClient/transcript/transcriptState.ts';
import { A2uiResult } from './A2uiResult.tsx';
import { McpApp } from './McpApp.tsx';
import { readMcpApp } from './mcpAppResult.ts';

/** What a call shows in place of its text. It stands open below the line, since it is there to be used. */
export function AppOfCall({ block, view }: { block: ToolBlock; view: SessionView }) {
  const app = readMcpApp(block);
  if (app) return <McpApp app={app} block={block} view={view} />;
  return Array.isArray(block.a2uiCommands) ? (
    <A2uiResult commands={block.a2uiCommands} view={view} />
  ) : null;
}
