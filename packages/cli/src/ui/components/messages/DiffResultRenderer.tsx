/*
 * Shows the diff of a changed file and, where the record was shortened for a saved session, a
 * warning above it. The row of the warning is taken from the height that is handed on to
 * DiffRenderer.
 */
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { DiffRenderer } from './DiffRenderer.tsx';

/** What a change of a file shows. Of a long one, the saved session keeps less. */
export interface DiffResult {
  /**
   * When empty, no diff is drawn at all, so at most the warning is left.
   */
  fileDiff: string;
  fileName: string;
  truncatedForSession?: boolean;
  /** The diff itself was left out. */
  fileDiffTruncated?: boolean;
  fileDiffLength?: number;
}

interface DiffResultRendererProps {
  data: DiffResult;
  availableHeight?: number;
  childWidth: number;
}

export function DiffResultRenderer({
  data,
  availableHeight,
  childWidth,
}: DiffResultRendererProps): ReactNode {
  const warning = data.truncatedForSession && describeTruncation(data);
  // The warning is cut to a single row, so 10 rows leave 9 for the diff, and 1 stays 1. An
  // undefined height stays undefined, which means no limit.
  const height =
    warning && availableHeight !== undefined ? Math.max(1, availableHeight - 1) : availableHeight;
  return (
    <>
      {warning && (
        <Text color={theme.status.warning} wrap="truncate">
          {warning}
        </Text>
      )}
      {data.fileDiff !== '' && (
        <DiffRenderer
          diffContent={data.fileDiff}
          filename={data.fileName}
          {...(height !== undefined && { availableTerminalHeight: height })}
          contentWidth={childWidth}
        />
      )}
    </>
  );
}

export function describeTruncation({ fileDiffTruncated, fileDiffLength }: DiffResult): string {
  if (!fileDiffTruncated) {
    return `${t('Saved session preview only; full file contents truncated in JSONL')}.`;
  }
  // A length of 5000 adds " (5000 chars)". Only undefined adds nothing; a 0 would be written.
  const length = fileDiffLength === undefined ? '' : ` (${fileDiffLength} chars)`;
  return `${t('Saved session preview only; full diff omitted from JSONL')}${length}.`;
}
