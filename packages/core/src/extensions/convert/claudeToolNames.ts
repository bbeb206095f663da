import { type BuiltinToolName, ToolNames } from '../../tools/base/toolNames.ts';

/** What the tools are called that plug-ins for Claude Code name. */
export const CLAUDE_TOOL_NAMES: Readonly<Record<string, BuiltinToolName>> = {
  Bash: ToolNames.SHELL,
  BashOutput: ToolNames.TASK_LIST,
  KillShell: ToolNames.TASK_STOP,
  Read: ToolNames.READ_FILE,
  LS: ToolNames.LIST_DIRECTORY,
  Glob: ToolNames.GLOB,
  Grep: ToolNames.GREP_SEARCH,
  Edit: ToolNames.EDIT,
  MultiEdit: ToolNames.EDIT,
  Write: ToolNames.WRITE_FILE,
  NotebookEdit: ToolNames.NOTEBOOK_EDIT,
  WebFetch: ToolNames.WEB_FETCH,
  WebSearch: ToolNames.WEB_SEARCH,
  TodoWrite: ToolNames.TODO_WRITE,
  Task: ToolNames.AGENT,
  Agent: ToolNames.AGENT,
  Skill: ToolNames.SKILL,
};
