/*
 * Turns the details of a waiting call into two fixed choices, allow first and deny second. The
 * text for allow depends on the kind of call, and warnings that come with the details are put in
 * front of it.
 */
import type { ToolCallConfirmationDetails } from '@tarn-code/core/tools/base/toolTypes';
import type { PermissionSuggestion } from './outputMessages.ts';

/** The answers that a program can offer for a call which waits for one. */
export function buildPermissionSuggestions(
  details: ToolCallConfirmationDetails,
): PermissionSuggestion[] {
  return [
    {
      decision: 'allow',
      label: 'Allow',
      description: withWarnings(details, describeApproval(details)),
    },
    { decision: 'deny', label: 'Deny', description: 'The call does not run.' },
  ];
}

function describeApproval(details: ToolCallConfirmationDetails): string {
  switch (details.type) {
    case 'exec':
      return `Run: ${details.command}`;
    case 'edit':
      return `Change ${details.filePath}`;
    case 'mcp':
      return `Call ${details.toolDisplayName} of the server ${details.serverName}`;
    case 'plan':
      return 'Accept the plan and carry it out';
    case 'ask_user_question':
      return 'Answer the questions, with `answers` in `updatedInput`';
    // An empty list of addresses counts like a missing one, and the prompt is shown instead.
    case 'info':
      return details.urls?.length ? `Fetch ${details.urls.join(', ')}` : details.prompt;
  }
}

/**
 * Each warning gets its own line before the description: with the warnings 'Deletes files' and 3,
 * the command `ls` gives 'Deletes files', then 'Run: ls'. Entries that are not strings are
 * dropped.
 */
function withWarnings(details: ToolCallConfirmationDetails, description: string): string {
  const warnings: unknown = 'warnings' in details ? details.warnings : undefined;
  if (!Array.isArray(warnings)) return description;
  return [...warnings.filter(warning => typeof warning === 'string'), description].join('\n');
}
