import { expect, test } from 'vitest';
import { parseArguments } from './parseArguments.ts';
import { getTopLevelHelp } from './topLevelHelp.ts';
import { TOP_LEVEL_HELP_OPTIONS } from './topLevelOptions.ts';

test.each([
  [['fix', 'it'], { query: ['fix', 'it'] }],
  [['42', '1e3'], { query: ['42', '1e3'] }],
  [['--', '-x', '--model'], { query: ['-x', '--model'] }],
  [['-p', '- one\n- two', '-y'], { prompt: '- one\n- two', approvalMode: 'yolo' }],
  [['--approval-mode', ' Auto_Edit '], { approvalMode: 'auto-edit' }],
  [['--approval-mode', 'plan', '--approval-mode=AUTO'], { approvalMode: 'auto' }],
  [['--prompt', '"quoted"'], { prompt: 'quoted' }],
  [['-yp', 'hi'], { prompt: 'hi', approvalMode: 'yolo' }],
  [['--model', 'a', '-m=b'], { model: 'b' }],
  [['--max-tool-calls', '-1', '--max-wall-time', '90'], { maxToolCalls: -1, maxWallTime: '90' }],
  // A list must not swallow the prompt, and a rule may hold commas.
  [
    ['--allow-tools', 'edit, run_shell_command(echo a, b)', '--allow-tools', 'glob', 'go'],
    { allowTools: ['edit', 'run_shell_command(echo a, b)', 'glob'], query: ['go'] },
  ],
  [['--no-sandbox', '--bare'], { sandbox: false, bare: true }],
])('%j', async (argv, expected) => {
  expect(await parseArguments(argv)).toEqual(expected);
});

test.each([
  [['--nosuch'], 'Unknown argument: nosuch'],
  [['--continue'], 'Unknown argument: continue. Did you mean --resume?'],
  [['--maxToolCalls', '3'], 'Unknown argument: maxToolCalls'],
  [['--max-tool-calls', 'x'], '--max-tool-calls needs a number.'],
  [['-p'], '-p needs a value.'],
  [['-p', '--model', 'x'], '-p needs a value.'],
  [['--auth-type', 'magic'], 'Given: "magic"'],
  [['-p', 'go', '--allow-tools', 'Edit', 'Bash(make)'], 'Beside it stands "Bash(make)"'],
])('%j is refused', async (argv, message) => {
  await expect(parseArguments(argv)).rejects.toThrow(message);
});

// What is given twice goes through the large parser, and the last one counts.
test.each(TOP_LEVEL_HELP_OPTIONS.filter(([, { isValueOptional }]) => !isValueOptional))(
  '--%s means the same once and twice',
  async (name, { type, choices, alias }) => {
    const values = {
      boolean: [],
      number: ['7'],
      string: [choices?.[0] ?? 'a = "b"\n-c'],
      list: ['d'],
    };
    const [long, short] = [
      [`--${name}`, ...values[type]],
      [`-${alias ?? name}`, ...values[type]],
    ];
    const once = await parseArguments(long);
    expect(Object.keys(once)).not.toEqual([]);
    if (type !== 'list') expect(await parseArguments([...long, ...long])).toEqual(once);
    if (alias) expect(await parseArguments(short)).toEqual(once);
  },
);

test('the help lists every option in the order of the tables, and no hidden one', async () => {
  const help = await getTopLevelHelp();
  const listed = [...help.matchAll(/^ {2}(?:-\w, | {4})--([\w-]+)/gm)].map(([, name]) => name);
  const options = TOP_LEVEL_HELP_OPTIONS.filter(([, { hidden }]) => !hidden).map(([name]) => name);
  expect(listed).toEqual([...options, 'version', 'help']);
});
