/*
 * Sends a telemetry event for a file that was read, created or updated, with its extension and
 * either a line count or a MIME type.
 */
import { extname } from 'node:path';
import type { PartUnion } from '../../engine/content/contentTypes.ts';
import { partToString, toParts } from '../../engine/content/parts.ts';
import { FileOperationEvent } from '../../telemetry/events/toolEvents.ts';
import { logFileOperation } from '../../telemetry/loggers.ts';
import { reportSafely } from '../../telemetry/reportSafely.ts';
import type { TelemetryConfig } from '../../telemetry/telemetryConfig.ts';
import { countLineFeeds } from '../../utils/text/largeText.ts';
import type { BuiltinToolName } from '../base/toolNames.ts';

/** Tells what kinds of files the agent works on. Neither their names nor their texts go along. */
export function reportFileOperation(
  config: TelemetryConfig,
  tool: BuiltinToolName,
  operation: 'read' | 'create' | 'update',
  filePath: string,
  content: PartUnion,
): void {
  reportSafely(() => {
    // The first part with inline data decides: its MIME type is sent, and no lines are counted.
    const mimeType = toParts(content).find(part => part.inlineData)?.inlineData?.mimeType;
    const lines = mimeType ? undefined : countLines(partToString(content));
    // A name like "Makefile" has no extension, and '' becomes undefined.
    const extension = extname(filePath).toLowerCase() || undefined;
    logFileOperation(config, new FileOperationEvent(tool, operation, lines, mimeType, extension));
  });
}

export function countLines(text: string): number {
  const lines = countLineFeeds(text);
  // 'a\nb' has one line feed but two lines; 'a\nb\n' has two of both, and '' has no line.
  return text === '' || text.endsWith('\n') ? lines : lines + 1;
}
