import type { FunctionDeclaration } from '../../engine/contentGenerator/contentGenerator.ts';
import { SchemaValidator } from '../../utils/json/schemaValidator.ts';
import { cutMiddle } from '../../utils/text/formatters.ts';
import { isDiscoveredCommandTool, isDiscoveredMcpTool } from './discoveredTools.ts';
import { getUnknownArguments, renameForeignArguments } from './foreignArguments.ts';
import { findForeignPlace } from './foreignPlaces.ts';
import { dropNeedlessArguments } from './needlessArguments.ts';
import { getToolAliases } from './toolEnablement.ts';
import { getToolDisplayName, ToolNames } from './toolNames.ts';
import {
  type EarlierResult,
  Kind,
  type PermissionDecision,
  type ToolCallConfirmationDetails,
  type ToolErrorType,
  type ToolLocation,
  type ToolResult,
  type ToolResultDisplay,
} from './toolTypes.ts';

export type ToolParams = object;
export type OutputCallback = (output: ToolResultDisplay) => void;

/** One validated call. It is built for a call, judged, executed at most once and never reused. */
export interface ToolInvocation<TParams extends ToolParams = ToolParams> {
  readonly params: TParams;
  /** Further names under which permission rules match this call. */
  readonly permissionAliases?: readonly string[];
  /** What the model has to know of its call, beside the result. */
  callNote?: string;
  getDescription(): string;
  toolLocations(): ToolLocation[];
  /** Further paths that it goes to. A verdict only holds while links on the way lead to the same places. */
  reachedPaths?(): string[];
  getDefaultPermission(): Promise<PermissionDecision>;
  requiresUserInteraction(): boolean;
  canAutoApproveOnAllow(): boolean;
  getConfirmationDetails(signal: AbortSignal): Promise<ToolCallConfirmationDetails>;
  execute(signal: AbortSignal, updateOutput?: OutputCallback): Promise<ToolResult>;
  setCallId?(callId: string): void;
  setPromptId?(promptId: string): void;
  /** The characters that the result may well have, for tools that know. */
  estimateText?(): Promise<number>;
  /** Told right before the call runs: the characters that are left for its result. */
  setTextRoom?(chars: number): void;
  /** Told right before the call runs: what the calls before it in the same answer have brought. */
  setEarlierResults?(results: readonly EarlierResult[]): void;
  /** The text that the model wanted to write, when the user has approved another one. */
  setProposedText?(text: string): void;
}

export abstract class BaseToolInvocation<TParams extends ToolParams>
  implements ToolInvocation<TParams>
{
  readonly params: TParams;

  constructor(params: TParams) {
    this.params = params;
  }

  abstract getDescription(): string;
  abstract execute(signal: AbortSignal, updateOutput?: OutputCallback): Promise<ToolResult>;

  toolLocations(): ToolLocation[] {
    return [];
  }

  /** Tools that change anything answer for themselves. */
  async getDefaultPermission(): Promise<PermissionDecision> {
    return 'allow';
  }

  requiresUserInteraction(): boolean {
    return false;
  }

  canAutoApproveOnAllow(): boolean {
    return true;
  }

  /** A rule may turn any tool's `allow` into `ask`, so there is always something to show. */
  async getConfirmationDetails(_signal: AbortSignal): Promise<ToolCallConfirmationDetails> {
    return {
      type: 'info',
      title: `Confirm ${this.constructor.name.replace(/Invocation$/, '')}`,
      prompt: this.getDescription() + this.describeCutPaths(),
      onConfirm: async () => {},
    };
  }

  /** A row has room for a part of a long path, but who says yes must know all of it. */
  private describeCutPaths(): string {
    const description = this.getDescription();
    if (!description.includes('...')) return '';
    const cut = this.toolLocations().filter(({ path }) => !description.includes(path));
    return cut.map(({ path }) => ` → ${path}`).join('');
  }
}

/** Describes a tool to the model and turns raw arguments into an invocation. */
export interface DeclarativeTool<TParams extends ToolParams = ToolParams> {
  readonly name: string;
  readonly displayName: string;
  readonly description: string;
  readonly kind: Kind;
  readonly parameterSchema: Record<string, unknown>;
  /** The display text is Markdown. */
  readonly isOutputMarkdown: boolean;
  /** Streams live output while executing. */
  readonly canUpdateOutput: boolean;
  /** The declaration is withheld from the model until tool search reveals it. */
  readonly shouldDefer: boolean;
  /** The declaration is always sent, even if deferred. */
  readonly alwaysLoad: boolean;
  /** Words that tool search matches against. */
  readonly searchHint: string | undefined;
  readonly schema: FunctionDeclaration;
  /** A cap on the characters that reach the model; the scheduler enforces it. */
  readonly maxOutputChars?: number;
  /** Which end of an over-long output is kept. */
  readonly truncateKeep?: 'head' | 'tail';
  build(args: Record<string, unknown>): ToolInvocation<TParams>;
  /** What an automatic reviewer sees instead of the raw arguments. */
  toAutoClassifierInput?(params: TParams): unknown;
  dispose?(): void | Promise<void>;
}

/** What a tool tells about itself. `DeclarativeTool` says what each of them means. */
export interface ToolTraits {
  name: string;
  /** Tools that come with the program have theirs in `ToolDisplayNames`. */
  displayName?: string;
  description: string;
  kind: Kind;
  schema: Record<string, unknown>;
  /** True if left out. */
  isOutputMarkdown?: boolean;
  canUpdateOutput?: boolean;
  shouldDefer?: boolean;
  alwaysLoad?: boolean;
  searchHint?: string;
}

export abstract class BaseDeclarativeTool<TParams extends ToolParams>
  implements DeclarativeTool<TParams>
{
  readonly name: string;
  readonly displayName: string;
  readonly description: string;
  readonly kind: Kind;
  readonly parameterSchema: Record<string, unknown>;
  readonly isOutputMarkdown: boolean;
  readonly canUpdateOutput: boolean;
  readonly shouldDefer: boolean;
  readonly alwaysLoad: boolean;
  readonly searchHint: string | undefined;

  constructor(traits: ToolTraits) {
    this.name = traits.name;
    this.displayName = traits.displayName ?? getToolDisplayName(traits.name);
    this.description = traits.description;
    this.kind = traits.kind;
    this.parameterSchema = traits.schema;
    this.isOutputMarkdown = traits.isOutputMarkdown ?? true;
    this.canUpdateOutput = traits.canUpdateOutput ?? false;
    this.shouldDefer = traits.shouldDefer ?? false;
    this.alwaysLoad = traits.alwaysLoad ?? false;
    this.searchHint = traits.searchHint;
  }

  get schema(): FunctionDeclaration {
    return {
      name: this.name,
      description: this.description,
      parametersJsonSchema: this.parameterSchema,
    };
  }

  build(args: Record<string, unknown>): ToolInvocation<TParams> {
    let message = this.validateToolParams(args);
    // For the tool of a server, an empty text may mean something.
    const isOwn = !isDiscoveredMcpTool(this) && !isDiscoveredCommandTool(this);
    const ignored = message && isOwn ? this.mendArguments(args) : [];
    if (message && isOwn) message = this.validateToolParams(args);
    if (message) throw new Error(message);
    // The schema check above is what makes the raw arguments this tool's parameters.
    const invocation = this.createInvocation(args as TParams);
    if (ignored.length > 0) {
      invocation.callNote = `[Left out, because this tool doesn't know it: ${ignored.join(', ')}.]`;
    }
    return invocation;
  }

  /** Gives the arguments that had to be ignored, though they may have had a meaning. */
  private mendArguments(args: Record<string, unknown>): string[] {
    const schema = this.parameterSchema;
    renameForeignArguments(args, schema);
    dropNeedlessArguments(args, schema);
    // Nothing can go wrong where a call only looks, and its result is worth more than a refusal.
    if (!LOOKING_KINDS.has(this.kind)) return [];
    const unknown = getUnknownArguments(args, schema);
    for (const name of unknown) delete args[name];
    return unknown;
  }

  /** Gives a message when the arguments don't pass. */
  validateToolParams(args: Record<string, unknown>): string | null {
    return (
      SchemaValidator.validate(this.schema.parametersJsonSchema, args, {
        isForeign: this.name.startsWith('mcp__'),
      }) ??
      findForeignPlace(this.name, args) ??
      this.validateToolParamValues(args as TParams)
    );
  }

  /** What only looks needs no judge. Of all others he sees the arguments, which may be very long. */
  toAutoClassifierInput(params: TParams): unknown {
    if (HARMLESS_KINDS.has(this.kind)) return '';
    // Those of others may hold anything.
    if (this.name.startsWith('mcp__')) return undefined;
    return cutJudgedTexts(params);
  }

  protected validateToolParamValues(_params: TParams): string | null {
    return null;
  }

  protected abstract createInvocation(params: TParams): ToolInvocation<TParams>;
}

export function cutJudgedTexts(params: ToolParams): object {
  return Object.fromEntries(
    Object.entries(params).map(([name, value]) => [
      name,
      typeof value === 'string' ? cutMiddle(value, MAX_JUDGED_TEXT) : value,
    ]),
  );
}

const LOOKING_KINDS: ReadonlySet<Kind> = new Set([Kind.Read, Kind.Search]);
const HARMLESS_KINDS: ReadonlySet<Kind> = new Set([...LOOKING_KINDS, Kind.Think]);
const MAX_JUDGED_TEXT = 8_000;

/** Thrown by a tool, while it is confirmed or executed, to fail with a kind that callers can read. */
export class StructuredToolError extends Error {
  readonly type: ToolErrorType;

  constructor(message: string, type: ToolErrorType) {
    super(message);
    this.name = 'StructuredToolError';
    this.type = type;
  }
}

/** All names under which a hook matcher may name the tool. A guard of commands also means those of a monitor. */
export function getToolMatcherTargets(name: string): string[] {
  const meant = name === ToolNames.MONITOR ? [name, ToolNames.SHELL] : [name];
  return meant.flatMap(each => [each, ...getToolAliases(each).readable]);
}
