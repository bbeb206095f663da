import { isRecord } from '../../utils/json/isRecord.ts';
import { normaliseToolName } from './toolEnablement.ts';

/** Models have learned other tools too. Gives the arguments the names that this one has for them. */
export function renameForeignArguments(
  args: Record<string, unknown>,
  schema: Record<string, unknown>,
): void {
  const properties = getPropertyNames(schema);
  for (const name of getUnknownArguments(args, schema)) {
    const known = properties.find(
      property => !Object.hasOwn(args, property) && meansSame(name, property),
    );
    if (!known) continue;
    args[known] = args[name];
    delete args[name];
  }
}

/** Those for which the schema has no place. */
export function getUnknownArguments(
  args: Record<string, unknown>,
  schema: Record<string, unknown>,
): string[] {
  const properties = getPropertyNames(schema);
  return Object.keys(args).filter(name => !properties.includes(name));
}

function getPropertyNames({ properties }: Record<string, unknown>): string[] {
  return isRecord(properties) ? Object.keys(properties) : [];
}

function meansSame(name: string, property: string): boolean {
  const normalised = normaliseToolName(name);
  return normalised === normaliseToolName(property) || !!FOREIGN_NAMES[property]?.has(normalised);
}

/** By argument, what others call it, normalised. */
const FOREIGN_NAMES: Readonly<Record<string, ReadonlySet<string>>> = Object.fromEntries(
  Object.entries({
    command: 'cmd',
    content: 'contents file_text file_content',
    directory: 'cwd workdir working_dir working_directory',
    file_path: 'path file filename absolute_path target_file',
    glob: 'include include_pattern file_pattern',
    is_background: 'background run_in_background',
    limit: 'head_limit max_results',
    new_string: 'new_str new_text',
    old_string: 'old_str old_text',
    path: 'dir dir_path directory directory_path folder file file_path',
    pattern: 'query regex',
  }).map(([property, names]) => [property, new Set(names.split(' ').map(normaliseToolName))]),
);
