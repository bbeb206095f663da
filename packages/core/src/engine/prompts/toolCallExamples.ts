/*
 * Renders two fixed dialogs as example text, with the tool calls in them written in one of four
 * notations. The notation comes from an environment variable if that names a known one, else from
 * the model's name, else it is the one in plain words. The dialogs hold calls as a name and
 * arguments, so the same data serves all notations through a table of writer functions. The tables
 * stand below the functions that read them, so the exported function can be called only once the
 * module has finished loading.
 */
import { createDebugLogger } from '../../log/debugLogger.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';

/**
 * Short dialogs that show how to work. Models imitate what they see, so the calls are written as the
 * model itself writes them; in a foreign form they would come back as text.
 */
export function getToolCallExamples(model?: string): string {
  const style = chooseStyle(model);
  const dialogs = DIALOGS.map(dialog => renderDialog(dialog, CALL_WRITERS[style]));
  // The note goes in front only for the general style, whose calls are prose that a model could
  // otherwise copy into its answer.
  return [...(style === 'general' ? [CALLS_IN_WORDS] : []), ...dialogs].join('\n\n');
}

/**
 * The compiler demands a writer in `CALL_WRITERS` for a style added here, but not an entry in
 * `STYLES`; without that entry the environment variable can't select it.
 */
type CallStyle = 'tarn-coder' | 'tarn-vl' | 'gemma4' | 'general';

interface ExampleCall {
  name: string;
  args: Record<string, string>;
}

interface ExampleTurn {
  from: 'user' | 'assistant' | 'tool';
  text?: string;
  calls?: ExampleCall[];
}

function chooseStyle(model: string | undefined): CallStyle {
  const wanted = process.env['TARN_CODE_TOOL_CALL_STYLE'];
  if (wanted) {
    // The value is lowercased before the comparison, so "Gemma4" selects gemma4. An unknown value
    // is logged and the model's name decides instead.
    const style = STYLES.find(each => each === wanted.toLowerCase());
    if (style) return style;
    debugLogger.warn(
      `Unknown TARN_CODE_TOOL_CALL_STYLE value: ${wanted}. Using model-based detection.`,
    );
  }
  // The length is checked before any pattern runs: a name of 99 characters is still matched, one
  // of 100 gets the general style.
  if (!model || model.length >= MAX_MODEL_NAME_LENGTH) return 'general';
  return MODEL_PATTERNS.find(([pattern]) => pattern.test(model))?.[1] ?? 'general';
}

// The patterns need quadratic time on hostile names.
const MAX_MODEL_NAME_LENGTH = 100;

/**
 * The first match wins, so order matters for a name that fits several. No hyphen may stand between
 * "tarn" and the hyphen before "coder": "tarn3-coder-plus" matches, "tarn-3-coder" doesn't.
 */
const MODEL_PATTERNS: ReadonlyArray<readonly [RegExp, CallStyle]> = [
  [/tarn[^-]{0,100}-coder/i, 'tarn-coder'],
  [/tarn[^-]{0,100}-vl/i, 'tarn-vl'],
  [/coder-model/i, 'tarn-coder'],
  [/gemma[-_]?4/i, 'gemma4'],
];

const STYLES: readonly CallStyle[] = ['tarn-coder', 'tarn-vl', 'gemma4', 'general'];

const CALLS_IN_WORDS =
  'What the assistant does with tools is only told here. Make real calls through your tool interface, never as text.';

const CALL_WRITERS: Readonly<Record<CallStyle, (call: ExampleCall) => string>> = {
  'tarn-coder': ({ name, args }) => {
    // Each parameter brings its own final line break, so joining with nothing puts the closing
    // function tag on a line of its own.
    const parameters = Object.entries(args).map(
      ([key, value]) => `<parameter=${key}>\n${value}\n</parameter>\n`,
    );
    return `<tool_call>\n<function=${name}>\n${parameters.join('')}</function>\n</tool_call>`;
  },
  'tarn-vl': ({ name, args }) =>
    `<tool_call>\n${JSON.stringify({ name, arguments: args })}\n</tool_call>`,
  gemma4: ({ name, args }) => {
    const values = Object.entries(args).map(([key, value]) => `${key}:<|"|>${value}<|"|>`);
    return `<|tool_call>call:${name}{${values.join(',')}}<tool_call|>`;
  },
  general: ({ name, args }) => {
    const values = Object.entries(args).map(([key, value]) => `${key} ${JSON.stringify(value)}`);
    return `  - the assistant uses ${name} with ${values.join(', ')}`;
  },
};

function renderDialog(
  turns: readonly ExampleTurn[],
  writeCall: (call: ExampleCall) => string,
): string {
  // A turn without text would leave a space after the colon, which `trimEnd` removes; its calls
  // follow on the lines below.
  const lines = turns.map(({ from, text = '', calls = [] }) =>
    [`${from}: ${text}`.trimEnd(), ...calls.map(writeCall)].join('\n'),
  );
  return `<example>\n${lines.join('\n')}\n</example>`;
}

const DIALOGS: ReadonlyArray<readonly ExampleTurn[]> = [
  [
    { from: 'user', text: 'which port does the server use?' },
    {
      from: 'assistant',
      calls: [{ name: ToolNames.GREP_SEARCH, args: { pattern: 'PORT|listen' } }],
    },
    { from: 'tool', text: 'src/server.ts:42: app.listen(process.env.PORT ?? 8080);' },
    { from: 'assistant', text: '8080, unless PORT is set (src/server.ts:42).' },
  ],
  [
    { from: 'user', text: 'invoices show the wrong month, fix it' },
    {
      from: 'assistant',
      calls: [
        { name: ToolNames.READ_FILE, args: { file_path: 'src/invoice.ts' } },
        { name: ToolNames.READ_FILE, args: { file_path: 'test/invoice.test.ts' } },
      ],
    },
    { from: 'tool', text: '(both files)' },
    {
      from: 'assistant',
      calls: [
        {
          name: ToolNames.EDIT,
          args: {
            file_path: 'src/invoice.ts',
            old_string: 'month: date.getMonth(),',
            new_string: 'month: date.getMonth() + 1,',
          },
        },
        {
          name: ToolNames.EDIT,
          args: {
            file_path: 'test/invoice.test.ts',
            old_string: 'const months = [',
            new_string: "const months = [['2024-12-31', 12], ",
          },
        },
        { name: ToolNames.SHELL, args: { command: 'npm test -- invoice' } },
      ],
    },
    { from: 'tool', text: '(both files were changed, 13 tests passed)' },
    {
      from: 'assistant',
      text: 'Fixed in src/invoice.ts: getMonth() counts from 0. I added December to the tests; they pass.',
    },
  ],
];

const debugLogger = createDebugLogger('PROMPTS');
