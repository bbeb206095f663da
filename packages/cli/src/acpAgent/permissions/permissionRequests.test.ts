import type { ExecConfirmationDetails } from '@tarn-code/core/tools/base/toolTypes';
import { expect, test } from 'vitest';
import { buildPermissionRequestContent } from './permissionRequests.ts';

const fence = (text: string) => `\`\`\`\n${text}\n\`\`\``;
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
  ['the place of the session', { command: long, directory: '/project/' }, [fence(long)]],
])('a question shows beside its title: %s', (_case, details, shown) => {
  const { command = '' } = details;
  const content = buildPermissionRequestContent(
    { type: 'exec', title: '', command, rootCommand: '', onConfirm: async () => {}, ...details },
    { title: `Bash: ${command.replace('\n', '\\n')}`, args: {}, folder: '/project' },
  );
  expect(content).toEqual(
    shown.map(text => ({ type: 'content', content: { type: 'text', text } })),
  );
});

test.each([
  [{ place: 'x' }, []],
  [{ token: 'x' }, [fence('{\n  "token": "x"\n}')]],
])('pages that mask arguments get all of %j beside the title', (args, shown) => {
  const content = buildPermissionRequestContent(
    {
      ...{ type: 'mcp', title: '', serverName: 's', toolName: 't', toolDisplayName: 't' },
      onConfirm: async () => {},
    },
    { title: `t: ${JSON.stringify(args)}`, args, folder: '/project' },
  );
  expect(content).toEqual(
    shown.map(text => ({ type: 'content', content: { type: 'text', text } })),
  );
});
