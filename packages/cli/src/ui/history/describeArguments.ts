import { dropWriting } from '@tarn-code/core/tools/base/describeBehindName';
import { cutText } from '@tarn-code/core/utils/text/formatters';

/** For calls that no tool can describe. */
export function describeArguments(args: Readonly<Record<string, unknown>>): string {
  return Object.entries(args)
    .map(([key, value]) => `${key}: ${cutText(toText(value), MAX_ARGUMENT_LENGTH)}`)
    .join(', ');
}

const MAX_ARGUMENT_LENGTH = 80;

export function toText(value: unknown): string {
  if (value === undefined || value === null) return '';
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}

/** As it stands behind the name of the tool, which has said already that something is written. */
export function describeInvocation(invocation: { getDescription(): string }): string {
  return dropWriting(invocation.getDescription());
}
