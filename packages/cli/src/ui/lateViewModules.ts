/*
 * Gathers the views that `useLateViews` loads with a dynamic import; a static import from startup
 * code would load them at once.
 */
import { AgentLine } from './components/agents/AgentLine.tsx';
import { Conversation } from './components/history/Conversation.tsx';
import { StickyTodos } from './components/prompt/StickyTodos.tsx';
import { ToolApprovalBox } from './dialogs/approval/ToolApprovalBox.tsx';
import { DialogHost } from './dialogs/DialogHost.tsx';

export const lateViews = { AgentLine, Conversation, DialogHost, StickyTodos, ToolApprovalBox };
