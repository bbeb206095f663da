import type { SessionValues } from '../../config/values.ts';
import { isProjectSkillPath } from '../../skills/skillPaths.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { resolvePath } from '../../utils/paths/paths.ts';
import type { Content } from '../content/contentTypes.ts';
import { listToolParts } from '../content/parts.ts';

/** What the session remembers of the tools that have run. */
export class CompletedTools {
  /** Oldest first, each name once. */
  recentNames: string[] = [];
  /** A skill of the project was written, so it is worth a review. */
  skillsModifiedInSession = false;
  toolCallCount = 0;
  private readonly config: Pick<SessionValues, 'getProjectRoot' | 'getTargetDir'>;

  constructor(config: Pick<SessionValues, 'getProjectRoot' | 'getTargetDir'>) {
    this.config = config;
  }

  record(name: string, args?: Record<string, unknown>): void {
    this.rememberName(name);
    if (SKILL_WRITE_TOOL_NAMES.has(name) && this.isInProjectSkills(getFileArgument(args))) {
      this.skillsModifiedInSession = true;
    }
    this.toolCallCount++;
  }

  /** The next session has called nothing and written no skill. */
  reset(): void {
    this.recentNames = [];
    this.skillsModifiedInSession = false;
    this.toolCallCount = 0;
  }

  rememberName(name: string): void {
    const trimmed = name.trim();
    if (!trimmed) return;
    const others = this.recentNames.filter(each => each !== trimmed);
    this.recentNames = [...others, trimmed].slice(-MAX_RECENT_TOOL_NAMES_FOR_MEMORY);
  }

  /** Calls that were never answered did not complete. */
  seedFromHistory(history: readonly Content[]): void {
    const parts = listToolParts(history);
    const answered = new Set(parts.map(part => part.functionResponse?.id));
    this.recentNames = [];
    for (const { functionCall: call } of parts) {
      if (call?.name && (!call.id || answered.has(call.id))) this.rememberName(call.name);
    }
  }

  private isInProjectSkills(file: string | undefined): boolean {
    if (!file) return false;
    const path = resolvePath(this.config.getTargetDir(), file);
    return isProjectSkillPath(path, this.config.getProjectRoot());
  }
}

/** The file that a call names, whatever the tool calls that argument. */
export function getFileArgument(args: Record<string, unknown> = {}): string | undefined {
  const path = args['file_path'] ?? args['path'] ?? args['target_file'];
  return typeof path === 'string' ? path : undefined;
}

const MAX_RECENT_TOOL_NAMES_FOR_MEMORY = 12;
const SKILL_WRITE_TOOL_NAMES: ReadonlySet<string> = new Set([ToolNames.WRITE_FILE, ToolNames.EDIT]);
