import { randomBytes } from 'node:crypto';

/** The ending tells the clean-up which files are saved outputs. */
export function createOutputFileName(toolName: string): string {
  const name = toolName.replace(/[^\w-]/g, '_').slice(0, 80);
  return `${name}_${randomBytes(6).toString('hex')}.output`;
}
