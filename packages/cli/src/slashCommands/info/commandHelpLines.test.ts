/*
 * Checks the help lines from grouping to the finished text: which commands appear, in what order,
 * and how they are cut and cleaned for the terminal.
 */
import { expect, test } from 'vitest';
import type { SlashCommand } from '../model/slashCommand.ts';
import {
  getCommandSignatureLine,
  getCommandSubcommandsLine,
  groupCommands,
  renderCommandLines,
} from './commandHelpLines.ts';

const command = (name: string, rest: Partial<SlashCommand> = {}): SlashCommand => ({
  name,
  description: `${name}s`,
  kind: 'built-in',
  ...rest,
});

test('each view lists its groups in order, without what is hidden or has no description', () => {
  const commands = [
    command('zip'),
    command('ask', { subCommands: [command('more'), command('less')] }),
    command('hidden', { hidden: true }),
    command('silent', { description: '' }),
    command('prompt', { kind: 'mcp-prompt', source: 'github' }),
    command('tidy', { kind: 'skill', source: 'user', modelInvocable: true }),
  ];
  // Puts the index into the text, so the expected lists also show that it runs on from one group
  // to the next.
  const lines = (customOnly: boolean) =>
    renderCommandLines(groupCommands(commands, customOnly), 80).map(line => {
      if (line.type === 'signature') return `${line.commandIndex} ${line.text} ${line.meta}`;
      return 'text' in line ? line.text : '';
    });
  expect(lines(false)).toEqual([
    'Built-in commands',
    '0 /ask [interactive]',
    'asks',
    'subcommands: more, less',
    '1 /zip [interactive]',
    'zips',
  ]);
  expect(lines(true)).toEqual([
    'Skills',
    '0 /tidy [user] [model]',
    'tidys',
    '',
    'MCP prompts',
    '1 /prompt [github]',
    'prompts',
  ]);
  expect(groupCommands([command('a')], true)).toEqual([]);
});

test('long names are cut to the width, and nothing in them acts on the terminal', () => {
  const long = command('x'.repeat(60), { subCommands: [command('y'.repeat(60))] });
  // 50 * 0.42 gives 21 columns for the signature.
  expect(getCommandSignatureLine(long, 50).text).toHaveLength(21);
  const names = (width: number) =>
    getCommandSubcommandsLine(long, width)?.text.slice('subcommands: '.length);
  // 50 - 4 leaves 46 columns, and the label takes 13 of them.
  expect(names(50)).toHaveLength(33);
  // 10 - 4 would be 6, but the minimum of 20 applies, and 20 - 13 is 7.
  expect(names(10)).toHaveLength(7);
  const hostile = command('a', { argumentHint: '\x1b[2J<x>\n' });
  expect(getCommandSignatureLine(hostile, 80).text).toBe('/a <x>');
});
