export type ShellAbortKind = 'background' | 'cancel';

/** Abort a command's signal with this, and it goes on in the background. */
export const BACKGROUND_REASON = { kind: 'background' } as const;

export function getShellAbortReasonKind(reason: unknown): ShellAbortKind {
  const isRecord = typeof reason === 'object' && reason !== null;
  return isRecord && 'kind' in reason && reason.kind === 'background' ? 'background' : 'cancel';
}
