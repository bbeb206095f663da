import { getToolAliases, normaliseToolName } from './toolEnablement.ts';
import { ToolNames } from './toolNames.ts';

/** The tool that people, and models that have learned it elsewhere, call by this name. */
export function findMeantTool(name: string, known: Iterable<string>): string | undefined {
  const normalised = normaliseToolName(name.replace(NAMESPACE, ''));
  return [...known].find(
    tool =>
      getToolAliases(tool).normalised.has(normalised) || FOREIGN_NAMES.get(normalised) === tool,
  );
}

/**
 * The same for a call, which then needs no second request. Nothing for tools that take other arguments than
 * ours: to be told of ours helps more than what is missing in a patch.
 */
export function findCalledTool(name: string, offered: ReadonlySet<string>): string | undefined {
  if (offered.has(name)) return name;
  return WITH_OTHER_ARGUMENTS.has(normaliseToolName(name))
    ? undefined
    : findMeantTool(name, offered);
}

/** As in "functions.read_file". */
const NAMESPACE = /^(?:functions|tools)[.:/]/;

const FOREIGN_NAMES: ReadonlyMap<string, string> = new Map(
  [
    [
      ToolNames.EDIT,
      'edit_file apply_patch str_replace str_replace_editor replace_in_file search_replace',
    ],
    [ToolNames.WRITE_FILE, 'create_file write_to_file save_file'],
    [ToolNames.READ_FILE, 'view view_file open_file cat'],
    [
      ToolNames.SHELL,
      'shell execute_bash execute_command run_command run_terminal_cmd terminal exec',
    ],
    [ToolNames.GREP_SEARCH, 'ripgrep search_files search_code codebase_search'],
    [ToolNames.GLOB, 'find_files file_search'],
    [ToolNames.LIST_DIRECTORY, 'list_dir list_files ls'],
  ].flatMap(([tool = '', names = '']) =>
    names.split(' ').map(name => [normaliseToolName(name), tool] as const),
  ),
);

const WITH_OTHER_ARGUMENTS: ReadonlySet<string> = new Set(
  ['apply_patch', 'str_replace_editor', 'replace_in_file'].map(normaliseToolName),
);
