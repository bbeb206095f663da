/** What a tool is, and how its arguments are checked before it runs. */

export interface Tool {
  name: string;
  description: string;
  inputSchema: InputSchema;
  /** It changes nothing, so clients may run it without a question. */
  isReadOnly: boolean;
  run(args: Record<string, unknown>): Promise<ToolAnswer>;
}

/** A text stays as it is, anything else becomes JSON. */
export type ToolAnswer = string | object;

export class Picture {
  readonly data: string;
  readonly mimeType: string;

  /** @param data in Base64 */
  constructor(data: string, mimeType: string) {
    this.data = data;
    this.mimeType = mimeType;
  }
}

/** Is told to the model in exactly these words. Any other error is a fault of the server. */
export class ToolFailure extends Error {}

export interface InputSchema {
  type: 'object';
  properties: Readonly<Record<string, Property>>;
  required?: readonly string[];
}

export interface Property {
  type: keyof ValueTypes;
  description?: string;
  enum?: readonly string[];
  items?: object;
}

interface ValueTypes {
  string: string;
  number: number;
  boolean: boolean;
  array: unknown[];
  object: Record<string, unknown>;
}

interface ToolDefinition<Properties extends Record<string, Property>, Required> {
  name: string;
  description: string;
  isReadOnly?: boolean;
  properties?: Properties;
  required?: readonly Required[];
  run(args: Arguments<Properties, Required>): Promise<ToolAnswer> | ToolAnswer;
}

type Arguments<Properties extends Record<string, Property>, Required> = {
  [Name in keyof Properties as Name extends Required
    ? Name
    : never]: ValueTypes[Properties[Name]['type']];
} & {
  [Name in keyof Properties as Name extends Required
    ? never
    : Name]?: ValueTypes[Properties[Name]['type']];
};

/** A tool whose code gets arguments as its schema describes them. */
export function defineTool<
  const Properties extends Record<string, Property>,
  const Required extends keyof Properties & string = never,
>(definition: ToolDefinition<Properties, Required>): Tool {
  const { name, description, isReadOnly = false, properties, required = [], run } = definition;
  const inputSchema: InputSchema = { type: 'object', properties: properties ?? {}, required };
  return {
    name,
    description,
    isReadOnly,
    inputSchema,
    run: async args => {
      checkArguments(args, inputSchema);
      return run(args as Arguments<Properties, Required>);
    },
  };
}

function checkArguments(
  args: Record<string, unknown>,
  { properties, required = [] }: InputSchema,
): void {
  for (const [name, { type, enum: choices }] of Object.entries(properties)) {
    const value = args[name] ?? undefined;
    if (value === undefined) {
      if (required.includes(name)) throw new ToolFailure(`参数错误：缺少必填参数 ${name}。`);
      // Some models write null for what they leave out.
      delete args[name];
      continue;
    }
    if (typeOf(value) !== type) {
      throw new ToolFailure(`参数错误：${name} 的类型应为 ${type}，实际为 ${typeOf(value)}。`);
    }
    if (choices && !choices.includes(String(value))) {
      throw new ToolFailure(`参数错误：${name} 只能是 ${choices.join('、')}。`);
    }
  }
}

function typeOf(value: unknown): string {
  return Array.isArray(value) ? 'array' : typeof value;
}
