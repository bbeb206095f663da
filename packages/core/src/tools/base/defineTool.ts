import type { Config } from '../../config/config.ts';
import {
  BaseDeclarativeTool,
  BaseToolInvocation,
  type DeclarativeTool,
  type OutputCallback,
  type ToolInvocation,
  type ToolParams,
  type ToolTraits,
} from './toolBase.ts';
import type { BuiltinToolName } from './toolNames.ts';
import type {
  PermissionDecision,
  ToolCallConfirmationDetails,
  ToolLocation,
  ToolResult,
} from './toolTypes.ts';

/**
 * One tool. `TSource` is what it needs of the session. What depends on the session is given as a
 * function, which is called once for each session.
 */
interface ToolFrame<TParams extends ToolParams, TSource>
  extends Omit<ToolTraits, 'name' | 'displayName' | 'description' | 'schema'>,
    Pick<DeclarativeTool<TParams>, 'maxOutputChars' | 'truncateKeep' | 'toAutoClassifierInput'> {
  name: BuiltinToolName;
  description: string | ((source: TSource) => string);
  schema: ToolTraits['schema'] | ((source: TSource) => ToolTraits['schema']);
  /** What is wrong about arguments that fit the schema. */
  validate?(params: TParams, source: TSource): string | null;
  /** The same in place of the schema, for tools that say it better. */
  validateArguments?(args: Record<string, unknown>): string | null;
}

/** A call that remembers nothing between its steps. */
export interface ToolRow<TParams extends ToolParams, TSource> extends ToolFrame<TParams, TSource> {
  /** What the user reads behind the tool's name. */
  describe(params: TParams, source: TSource): string;
  locations?(params: TParams, source: TSource): ToolLocation[];
  /** Without it the call is allowed. */
  permission?:
    | PermissionDecision
    | ((params: TParams, source: TSource) => PermissionDecision | Promise<PermissionDecision>);
  /** No rule and no mode can agree in the user's place. */
  needsUser?: boolean;
  /** What the user is asked. */
  confirm?(
    params: TParams,
    source: TSource,
    signal: AbortSignal,
  ): ToolCallConfirmationDetails | Promise<ToolCallConfirmationDetails>;
  run(
    params: TParams,
    source: TSource,
    signal: AbortSignal,
    updateOutput?: OutputCallback,
  ): Promise<ToolResult>;
}

/** A call with a class of its own, because its steps share what they have found out. */
export interface ToolWithInvocation<TParams extends ToolParams, TSource>
  extends ToolFrame<TParams, TSource> {
  invoke(params: TParams, source: TSource): ToolInvocation<TParams>;
}

export type DefinedTool<TParams extends ToolParams, TSource> = new (
  source: TSource,
) => BaseDeclarativeTool<TParams>;

/** Makes the class of a tool out of its row. */
export function defineTool<TParams extends ToolParams, TSource = Config>(
  row: ToolRow<TParams, TSource> | ToolWithInvocation<TParams, TSource>,
): DefinedTool<TParams, TSource> {
  return class extends BaseDeclarativeTool<TParams> {
    readonly maxOutputChars = row.maxOutputChars;
    readonly truncateKeep = row.truncateKeep;
    private readonly source: TSource;

    constructor(source: TSource) {
      const { description, schema } = row;
      super({
        ...row,
        description: typeof description === 'function' ? description(source) : description,
        schema: typeof schema === 'function' ? schema(source) : schema,
      });
      this.source = source;
    }

    override toAutoClassifierInput(params: TParams): unknown {
      return row.toAutoClassifierInput
        ? row.toAutoClassifierInput(params)
        : super.toAutoClassifierInput(params);
    }

    override validateToolParams(args: Record<string, unknown>): string | null {
      return row.validateArguments ? row.validateArguments(args) : super.validateToolParams(args);
    }

    protected override validateToolParamValues(params: TParams): string | null {
      return row.validate?.(params, this.source) ?? null;
    }

    protected createInvocation(params: TParams): ToolInvocation<TParams> {
      return 'invoke' in row
        ? row.invoke(params, this.source)
        : new RowInvocation(params, row, this.source, this.displayName);
    }
  };
}

class RowInvocation<TParams extends ToolParams, TSource> extends BaseToolInvocation<TParams> {
  private readonly row: ToolRow<TParams, TSource>;
  private readonly source: TSource;
  private readonly displayName: string;

  constructor(
    params: TParams,
    row: ToolRow<TParams, TSource>,
    source: TSource,
    displayName: string,
  ) {
    super(params);
    this.row = row;
    this.source = source;
    this.displayName = displayName;
  }

  getDescription(): string {
    return this.row.describe(this.params, this.source);
  }

  override toolLocations(): ToolLocation[] {
    return this.row.locations?.(this.params, this.source) ?? [];
  }

  override async getDefaultPermission(): Promise<PermissionDecision> {
    const { permission = 'allow' } = this.row;
    return typeof permission === 'function' ? permission(this.params, this.source) : permission;
  }

  override requiresUserInteraction(): boolean {
    return this.row.needsUser ?? false;
  }

  override async getConfirmationDetails(signal: AbortSignal): Promise<ToolCallConfirmationDetails> {
    return (
      (await this.row.confirm?.(this.params, this.source, signal)) ?? {
        ...(await super.getConfirmationDetails(signal)),
        title: `Confirm ${this.displayName}`,
      }
    );
  }

  execute(signal: AbortSignal, updateOutput?: OutputCallback): Promise<ToolResult> {
    return this.row.run(this.params, this.source, signal, updateOutput);
  }
}
