/*
 * Declares the tool with which the model questions language servers: the parameter type, the
 * description and JSON schema that the model sees, and the check before a call. The schema
 * requires `operation` alone, since the operation decides which of the other parameters matter.
 * `validate` turns down a call whose hierarchy item is unusable. After that `invoke` hands config
 * and parameters to an `LspToolInvocation`, which does the work.
 */
import { normalizeCallHierarchyItem } from '../../lsp/lspResponseNormalizer.ts';
import { defineTool } from '../base/defineTool.ts';
import { ToolNames } from '../base/toolNames.ts';
import { Kind } from '../base/toolTypes.ts';
import { LspToolInvocation } from './lspToolInvocation.ts';

/**
 * Written by hand beside PARAMETERS, and nothing ties the two together, so a new parameter has to
 * go into both. `operation` is a plain string here, which is why the invocation must cope with a
 * name that has no row in OPERATIONS.
 */
export interface LspToolParams {
  operation: string;
  filePath?: string;
  line?: number;
  character?: number;
  endLine?: number;
  endCharacter?: number;
  query?: string;
  callHierarchyItem?: Record<string, unknown>;
  serverName?: string;
  limit?: number;
  includeDeclaration?: boolean;
}

const DESCRIPTION = `Asks the project's language servers about the code, as an editor does. The answers know the language: they follow imports, types and scopes, and are those of the files as they are now, also right after an edit.

- Better than searching for text when names are common, renamed on import or overloaded: goToDefinition, findReferences, goToImplementation, hover (type and documentation), incomingCalls and outgoingCalls (who calls a function, and what it calls).
- After a change, \`diagnostics\` tells what is wrong in a file, and \`workspaceDiagnostics\` in the whole project. Much faster than a build.
- For words in comments, texts and files that are no code, use ${ToolNames.GREP_SEARCH}.
- Operations at a position need \`filePath\`, \`line\` and \`character\`, all as an editor counts, from 1. The position must be on the name itself: in the line \`  return load(path);\` the name \`load\` is at character 10.
- \`workspaceSymbol\` finds declarations by name when you don't know the file; \`documentSymbol\` lists those of one file.
- \`codeActions\` shows fixes that a server offers for a line. Nothing is changed: make the change yourself.`;

/**
 * The names in the enum are the keys by which the invocation looks up its row in OPERATIONS, so a
 * new name needs a row there too.
 */
const PARAMETERS = {
  type: 'object',
  properties: {
    operation: {
      type: 'string',
      enum: [
        'goToDefinition',
        'findReferences',
        'hover',
        'goToImplementation',
        'documentSymbol',
        'workspaceSymbol',
        'prepareCallHierarchy',
        'incomingCalls',
        'outgoingCalls',
        'diagnostics',
        'workspaceDiagnostics',
        'codeActions',
      ],
      description: 'What to ask.',
    },
    filePath: {
      type: 'string',
      description:
        'The file, absolute or from the project folder on. Needed by all operations but workspaceSymbol and workspaceDiagnostics.',
    },
    line: { type: 'number', description: 'The line, counted from 1.' },
    character: {
      type: 'number',
      description: 'The column of the first character of the name, counted from 1. 1 if left out.',
    },
    endLine: {
      type: 'number',
      description: 'For codeActions: the last line. The same line if left out.',
    },
    endCharacter: {
      type: 'number',
      description: 'For codeActions: the column behind the end. The end of the line if left out.',
    },
    query: { type: 'string', description: 'For workspaceSymbol: a name or a part of it.' },
    callHierarchyItem: {
      type: 'object',
      description:
        'For incomingCalls and outgoingCalls: an item that prepareCallHierarchy has given, unchanged. Instead you can give the position of the function.',
    },
    serverName: {
      type: 'string',
      description: 'Asks only this server. Results show the names in square brackets.',
    },
    limit: { type: 'number', minimum: 1, description: 'The most results to show.' },
    includeDeclaration: {
      type: 'boolean',
      description: 'For findReferences: also list the declaration itself.',
    },
  },
  required: ['operation'],
};

export const LspTool = defineTool<LspToolParams>({
  name: ToolNames.LSP,
  description: DESCRIPTION,
  kind: Kind.Read,
  schema: PARAMETERS,
  isOutputMarkdown: false,
  // A missing item passes, since a position can take its place. The item is only tried for its
  // form here, so no server is given; which server it belongs to is worked out later by `getItem`.
  // Null lets the call go on, and a text is the reason against it.
  validate({ callHierarchyItem }) {
    if (!callHierarchyItem || normalizeCallHierarchyItem(callHierarchyItem, undefined)) return null;
    return 'callHierarchyItem must be one of the items that prepareCallHierarchy has given, unchanged.';
  },
  // The constructor takes the config first, the reverse of the order in which this callback gets
  // the two.
  invoke: (params, config) => new LspToolInvocation(config, params),
});
