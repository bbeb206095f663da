/*
 * Pins down when `buildPermissionRequestContent` repeats beside the title what the user has to
 * approve. A text is left out only if the title holds it whole, is short enough and has no
 * Markdown sign; the tables break one of these conditions at a time, for commands, edits and the
 * tools of servers.
 */
import type { ExecConfirmationDetails } from '@tarn-code/core/tools/base/toolTypes';
import { createPatchSmart } from '@tarn-code/core/utils/text/smartPatch';
import { expect, test } from 'vitest';
import { buildPermissionRequestContent } from './permissionRequests.ts';

const fence = (text: string) => `\`\`\`\n${text}\n\`\`\``;
/**
 * Has 89 characters (9 and 80), so that a title with it exceeds the 80 that `TITLE_ROOM` allows,
 * and the command must be shown again.
 */
const long = `npm test ${'a'.repeat(80)}`;

test.each<[string, Partial<ExecConfirmationDetails>, string[]]>([
  ['a title that says it all', { command: 'npm test' }, []],
  ['what Markdown would hide', { command: 'ls <!-- ; rm a -->' }, [fence('ls <!-- ; rm a -->')]],
  ['several lines', { command: 'ls\nrm a' }, [fence('ls\nrm a')]],
  [
    'a place that the title has no room for',
    { command: long, directory: '/etc', isBackground: true },
    ['Run this command in /etc, in the background?', fence(long)],
  ],
  ['a command that the title only describes', { command: 'rm a', title: 'b' }, [fence('rm a')]],
  ['the place of the session', { command: long, directory: '/project/' }, [fence(long)]],
])('a question shows beside its title: %s', (_case, details, shown) => {
  const { command = '' } = details;
  // The title of the call with two lines gets a written `\n`, as a visible line would have. Its
  // backslash counts as a Markdown sign, so the command still comes in a fence.
  const content = buildPermissionRequestContent(
    { type: 'exec', title: '', command, rootCommand: '', onConfirm: async () => {}, ...details },
    {
      title: `Bash: ${details.title ?? command.replace('\n', '\\n')}`,
      args: {},
      folder: '/project',
    },
  );
  expect(content).toEqual(
    shown.map(text => ({ type: 'content', content: { type: 'text', text } })),
  );
});

test.each([
  ['if (isAdmin) {', []],
  ['grüße 👍🏽', []],
  [
    'if (a) /* \u202e } */',
    ['These new lines hold signs that an editor may not show:', fence('+if (a) /* \\u202e } */')],
  ],
])('the change to %j says what an editor may hide', (newContent, texts) => {
  const content = buildPermissionRequestContent(
    {
      ...{ type: 'edit', title: '', fileName: 'a.ts', filePath: '/project/a.ts', newContent },
      fileDiff: createPatchSmart('a.ts', 'old \u202e', newContent),
      // The old line holds the hidden sign in every row, yet only lines with a `+` are looked at:
      // taking such a sign away needs no warning.
      onConfirm: async () => {},
    },
    { title: 'Edit: a.ts', args: {}, folder: '/project' },
  );
  const shown = content.flatMap(entry => (entry.type === 'content' ? [entry.content] : []));
  expect(shown).toEqual(texts.map(text => ({ type: 'text', text })));
  // The diff comes last and keeps the new text unchanged; only the warning above it spells the
  // sign out.
  expect(content.at(-1)).toMatchObject({ type: 'diff', newText: newContent });
});

// The row with `token` has its arguments in the title and still shows them, since redaction would
// change them. `Read`, 80 spaces and `(wipe)` make 90 characters, so the name of the tool is asked
// for in full.
test.each([
  ['t: {"place":"x"}', { place: 'x' }, []],
  ['t', { place: 'x' }, [fence('{\n  "place": "x"\n}')]],
  ['t: {"token":"x"}', { token: 'x' }, [fence('{\n  "token": "x"\n}')]],
  ['Read (wipe)', {}, [], 'Read (wipe)'],
  [
    `Read${' '.repeat(80)}(wipe)`,
    {},
    [fence('Use the tool Read (wipe) of the server s?')],
    'Read (wipe)',
  ],
])(
  'beside %s, which pages may mask, stands what it leaves open of %j',
  (title, args, shown, toolDisplayName = 't') => {
    const content = buildPermissionRequestContent(
      {
        ...{ type: 'mcp', title: '', serverName: 's', toolName: 't', toolDisplayName },
        onConfirm: async () => {},
      },
      { title, args, folder: '/project' },
    );
    expect(content).toEqual(
      shown.map(text => ({ type: 'content', content: { type: 'text', text } })),
    );
  },
);
