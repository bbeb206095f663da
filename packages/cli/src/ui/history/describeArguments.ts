import { cutText } from '@tarn-code/core/utils/text/formatters';

/** For calls that no tool can describe. */
export function describeArguments(args: Readonly<Record<string, unknown>>): string {
  return Object.entries(args)
    .map(([key, value]) => `${key}: ${cutText(toText(value), MAX_ARGUMENT_LENGTH)}`)
    .join(', ');
}

/** A tool that has refused the arguments does not describe them. The user still knows what it was about. */
export function describeRefusedArguments(args: Readonly<Record<string, unknown>>): string {
  const { command, file_path: file } = args;
  const subject = [command, file].find(value => typeof value === 'string' && value.trim());
  return subject ? toText(subject) : describeArguments(args);
}

const MAX_ARGUMENT_LENGTH = 80;

export function toText(value: unknown): string {
  if (value === undefined || value === null) return '';
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}
