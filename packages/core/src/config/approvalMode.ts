/** How much the agent may do without asking. */
export const ApprovalMode = {
  /** Analyse only: no file changes, no commands. */
  PLAN: 'plan',
  /** Ask before file edits and shell commands. */
  DEFAULT: 'default',
  /** Approve file edits without asking. */
  AUTO_EDIT: 'auto-edit',
  /** A classifier approves the calls that it judges safe. */
  AUTO: 'auto',
  /** Approve every call. */
  YOLO: 'yolo',
} as const;
export type ApprovalMode = (typeof ApprovalMode)[keyof typeof ApprovalMode];

/** From the strictest mode to the loosest, the order in which pickers list them. */
export const APPROVAL_MODES: readonly ApprovalMode[] = Object.values(ApprovalMode);

export function isStricterMode(mode: ApprovalMode, other: ApprovalMode): boolean {
  return APPROVAL_MODES.indexOf(mode) < APPROVAL_MODES.indexOf(other);
}

/** Reads what people write into a settings file, such as "AUTO_EDIT". */
export function readApprovalMode(value: unknown): ApprovalMode | undefined {
  if (typeof value !== 'string') return undefined;
  const word = value.trim().toLowerCase().replaceAll('_', '-');
  return APPROVAL_MODES.find(mode => mode === (word === 'autoedit' ? 'auto-edit' : word));
}

/** For a mode that the user asks for just now, so that a mistake must not pass in silence. */
export function parseApprovalModeValue(text: string): ApprovalMode {
  const mode = readApprovalMode(text);
  if (!mode) throw new Error(formatApprovalModeError(text));
  return mode;
}

export function formatApprovalModeError(value: string): string {
  return `Invalid approval mode "${value}". Use one of: ${APPROVAL_MODES.join(', ')}.`;
}
