// For tests: tools that do what the test says.
import type { Config } from '../../config/config.ts';
import { BaseDeclarativeTool, BaseToolInvocation, type OutputCallback } from './toolBase.ts';
import { ToolRegistry } from './toolRegistry.ts';
import type {
  Kind,
  PermissionDecision,
  ToolCallConfirmationDetails,
  ToolCallRequestInfo,
  ToolLocation,
  ToolResult,
} from './toolTypes.ts';

/**
 * What is left out has a harmless default: kind `read`, permission `allow`, a schema that takes
 * any object, and `done` as the result.
 */
export interface TestToolBehaviour {
  kind?: Kind;
  permission?: PermissionDecision;
  schema?: Record<string, unknown>;
  details?: (args: Args) => ToolCallConfirmationDetails;
  /**
   * A plain string stands for a result whose text for the model and for the display are the same.
   */
  run?: (args: Args, signal: AbortSignal, output?: OutputCallback) => Promise<ToolResult | string>;
}

type Args = Record<string, unknown>;

export class TestTool extends BaseDeclarativeTool<Args> {
  readonly behaviour: TestToolBehaviour;

  constructor(name: string, behaviour: TestToolBehaviour = {}) {
    const schema = behaviour.schema ?? { type: 'object' };
    super({ name, description: `Test tool ${name}`, kind: behaviour.kind ?? 'read', schema });
    this.behaviour = behaviour;
  }

  protected createInvocation(params: Args): TestInvocation {
    return new TestInvocation(params, this.behaviour);
  }
}

class TestInvocation extends BaseToolInvocation<Args> {
  private readonly behaviour: TestToolBehaviour;

  constructor(params: Args, behaviour: TestToolBehaviour) {
    super(params);
    this.behaviour = behaviour;
  }

  getDescription(): string {
    return JSON.stringify(this.params);
  }

  /**
   * Gives a location only if the test passes a `file_path` that is a string, whatever the tool is
   * called.
   */
  override toolLocations(): ToolLocation[] {
    const path = this.params['file_path'];
    return typeof path === 'string' ? [{ path }] : [];
  }

  override async getDefaultPermission(): Promise<PermissionDecision> {
    return this.behaviour.permission ?? 'allow';
  }

  override async getConfirmationDetails(signal: AbortSignal): Promise<ToolCallConfirmationDetails> {
    // Without `details`, the base class builds the `info` confirmation from the description, here
    // the arguments as JSON.
    return this.behaviour.details?.(this.params) ?? super.getConfirmationDetails(signal);
  }

  async execute(signal: AbortSignal, output?: OutputCallback): Promise<ToolResult> {
    // Only a missing result becomes `done`. An empty string is kept, so a test can have a tool
    // that brings nothing.
    const result = (await this.behaviour.run?.(this.params, signal, output)) ?? 'done';
    return typeof result === 'string' ? { llmContent: result, returnDisplay: result } : result;
  }
}

/**
 * Puts a new registry in place of the one in `config`, so tools registered there before are no
 * longer found through it, and a second call doesn't add to the first.
 */
export function useTestTools(config: Config, tools: Record<string, TestToolBehaviour>): void {
  const registry: NonNullable<Config['toolRegistry']> = new ToolRegistry(config);
  for (const [name, behaviour] of Object.entries(tools)) {
    registry.registerTool(new TestTool(name, behaviour));
  }
  config.toolRegistry = registry;
}

/**
 * Shared by all requests made through this module, so that their generated ids differ: `call-1`,
 * then `call-2`.
 */
let lastId = 0;

export function makeRequest(
  name: string,
  args: Args = {},
  more: Partial<ToolCallRequestInfo> = {},
): ToolCallRequestInfo {
  const callId = `call-${++lastId}`;
  // `more` comes last and so overrides anything before it, even the generated `callId`.
  return { callId, name, args, isClientInitiated: false, prompt_id: 'prompt', ...more };
}
