/*
 * Lets the model look up tools that are registered but hidden, and makes them callable. A query is
 * read either as a list of exact names, which go straight to the registry, or as keywords, which
 * are ranked over the hidden tools alone. Whatever is found is revealed and pinned in the
 * registry, then the client's tool list is set again, and the declarations go back as text. The
 * registry is warmed before either reading consults it.
 */
import type { Config } from '../config/config.ts';
import { getToolSuggestion } from '../engine/scheduler/unknownTool.ts';
import { defineTool } from './base/defineTool.ts';
import { BaseToolInvocation, type DeclarativeTool } from './base/toolBase.ts';
import { ToolNames } from './base/toolNames.ts';
import type { ToolRegistry } from './base/toolRegistry.ts';
import { createResult } from './base/toolResults.ts';
import { Kind, type ToolResult } from './base/toolTypes.ts';
import { findTools } from './toolSearchRanking.ts';

export interface ToolSearchParams {
  query: string;
}

type ToolSearchConfig = Pick<Config, 'getToolRegistry' | 'getLlmClient'>;

const DESCRIPTION = `Finds tools that are not in your tool list yet, and adds them to it. Reminders name them. Search before you say that you can't do something, and then call the tool directly like any other.

"select:<name>,<name>" gives the tools of exactly these names. Keywords such as "issue create" give up to 5 tools, "+github issue" only those that have to do with github.`;

const SCHEMA = {
  type: 'object',
  properties: {
    query: { type: 'string', minLength: 1, description: '"select:<name>,…" or keywords.' },
  },
  required: ['query'],
};

export const ToolSearchTool = defineTool<ToolSearchParams, ToolSearchConfig>({
  name: ToolNames.TOOL_SEARCH,
  description: DESCRIPTION,
  kind: Kind.Search,
  schema: SCHEMA,
  isOutputMarkdown: false,
  invoke: (params, config) => new ToolSearchInvocation(params, config),
});

class ToolSearchInvocation extends BaseToolInvocation<ToolSearchParams> {
  private readonly config: ToolSearchConfig;

  constructor(params: ToolSearchParams, config: ToolSearchConfig) {
    super(params);
    this.config = config;
  }

  override getDescription(): string {
    return this.params.query;
  }

  override async execute(): Promise<ToolResult> {
    const registry = this.config.getToolRegistry();
    if (!registry) throw new Error('This session has no tools.');
    await registry.warmAll();
    // The prefix test in `readNames` is anchored at the start, so a leading blank would turn a
    // selection into keywords.
    const query = this.params.query.trim();
    const selected = readNames(registry, query);
    // Only undefined leads to the keyword search. `select:` with nothing behind it is an empty
    // selection, finds nothing and ends at the "No hidden tool" answer.
    const found = selected === undefined ? findHidden(registry, query) : [];
    const notes: string[] = [];
    for (const name of selected ?? []) {
      const tool = registry.getTool(name);
      if (tool) found.push(tool);
      else notes.push(`There is no tool "${name}".${getToolSuggestion(name, registry)}`);
    }
    // The notes stand alone only if no name was found. With `select:known,wrong` the known tool is
    // revealed and the note about the other follows its declaration.
    if (found.length === 0 && notes.length > 0) return say(notes.join('\n'));
    if (found.length === 0) {
      return say(
        `No hidden tool matches "${query}". Try other words, or work with the tools you have.`,
      );
    }
    // All reveals come before the single `setTools` call, so several tools cost one update of the
    // client.
    for (const { name } of found) {
      registry.revealDeferredTool(name);
      // A server that connects again brings the same tool.
      registry.pinDeferredToolReveal(name);
    }
    // The next request already has the declarations.
    await this.config.getLlmClient()?.setTools();
    const names = found.map(({ name }) => name);
    return {
      llmContent: [
        'These tools are in your tool list now. Call them directly.',
        ...found.map(writeDeclaration),
        ...notes,
      ].join('\n\n'),
      returnDisplay: names.join('\n'),
    };
  }
}

/** Names alone mean the same as with `select:`. Nothing for keywords. */
function readNames(registry: ToolRegistry, query: string): string[] | undefined {
  // Blanks and commas both separate, and empty pieces are dropped: `select:a, b` and `a b` both
  // give a and b.
  const names = query
    .replace(/^select:/i, '')
    .split(/[\s,]+/)
    .filter(Boolean);
  if (/^select:/i.test(query)) return names;
  // Bare words count as names only if each is a registered tool and at least one is still hidden;
  // one ordinary word among them makes the whole query keywords. A lone comma leaves no names,
  // which passes `every` but fails `some`.
  const isSelection =
    names.every(name => registry.getTool(name)) &&
    names.some(name => registry.isDeferredAndHidden(name));
  return isSelection ? names : undefined;
}

/** What the model has already would only cost room. */
function findHidden(registry: ToolRegistry, query: string): DeclarativeTool[] {
  return findTools(
    registry.getAllTools().filter(({ name }) => registry.isDeferredAndHidden(name)),
    query,
  );
}

function writeDeclaration({ name, description, schema }: DeclarativeTool): string {
  return `${name}\n${description}\nParameters: ${JSON.stringify(schema.parametersJsonSchema)}`;
}

function say(text: string): ToolResult {
  return createResult(text);
}
