import { expect, test } from 'vitest';
import type { ExportBlock } from '../document/documentTypes.ts';
import { collectSourceBlockIds, groupTurns, isTurnWorkItem, type TurnItem } from './turnItems.ts';

const text = (kind: 'user' | 'assistant' | 'thinking' | 'gap') => ({ kind, text: kind });
const news = { kind: 'notice', text: 'x', source: 'background_notification' } as const;
const notice = { kind: 'notice', text: 'x' } as const;
const picture = { kind: 'image', label: 'x' } as const;
const tool = (more: object = {}) =>
  ({ kind: 'tool', title: 'x', toolKind: 'read', status: 'completed', ...more }) as ExportBlock;
const agent = tool({ input: { kind: 'subagent_delegation', agentName: 'a', task: 'b' } });
const edit = (patch: string) => tool({ diffs: [{ path: 'a.ts', patch }] });

const describeItem = (item: TurnItem): string =>
  item.type === 'turn_collapse'
    ? `[${item.items.map(describeItem).join(' ')}]`
    : `${item.type === 'message' ? item.message.role : item.type}:${collectSourceBlockIds(item)}`;
const describeTurns = (...blocks: ExportBlock[]) => groupTurns(blocks).map(describeItem).join(' ');

test.each([
  [
    'long work is folded up to the answer, with what was said on the way',
    [text('user'), picture, text('thinking'), text('assistant'), tool(), tool(), text('assistant')],
    'user:0,1 [thinking:2 assistant:3 tool_group:4,5] assistant:6',
  ],
  [
    'short work is not',
    [text('user'), tool(), text('assistant')],
    'user:0 tool_group:1 assistant:2',
  ],
  [
    'agents that work side by side, with their news',
    [text('user'), agent, agent, news, tool(), text('assistant'), news, text('assistant')],
    'user:0 [parallel_agents:1,2 system:3 tool_group:4] assistant:5 system:6 assistant:7',
  ],
  [
    'a gap, and what a command printed, are never hidden',
    [tool(), tool(), tool(), tool(), text('gap'), tool(), notice],
    '[tool_group:0,1,2,3] system:4 tool_group:5 system:6',
  ],
  [
    'a new prompt ends the turn, also when there was no answer',
    [text('user'), edit('+a'), text('user'), text('assistant')],
    'user:0 tool_group:1 user:2 assistant:3',
  ],
])('%s', (_name, blocks, expected) => {
  expect(describeTurns(...blocks)).toBe(expected);
});

test('the outputs of a turn are the changes of each file', () => {
  const failed = tool({ status: 'failed', diffs: [{ path: 'b.ts', patch: '+x' }] });
  const outputs = groupTurns([edit('@@\n-a\n+b\n+c'), failed, edit('+d'), tool()]).at(-1);
  expect(outputs).toMatchObject({
    type: 'turn_outputs',
    sourceBlockIds: [0, 2],
    files: [{ path: 'a.ts', patches: ['@@\n-a\n+b\n+c', '+d'], added: 3, removed: 1 }],
  });
  expect(outputs && isTurnWorkItem(outputs, false)).toBe(false);
});
