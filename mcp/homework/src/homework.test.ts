import { expect, onTestFinished, test, vi } from 'vitest';
import { unwrapHomeworksWrapper } from './argumentRepair.ts';
import { buildHomeworkItem, findBrokenRule } from './homeworkItem.ts';
import { GENERATE_LABEL, handleHomeworkToolError } from './modelMessages.ts';
import { formatDateCST, parseCollectionRecords, parseRecentPractices } from './recordReaders.ts';

const homework = {
  title: ' 寻宝 ',
  content: '## 故事',
  steps: ['选择小猫角色'],
  evaluation_criteria: '代码完整',
  durationMinutes: 10,
  knowledge_points: [{ key: '循环', description: '重复动作', weight: 40 }],
};

test.each([
  ['a list', [homework], { unwrapped: true, rawType: 'array', promoted: 6 }],
  ['an object', homework, { unwrapped: true, rawType: 'object', promoted: 6 }],
  ['a text', JSON.stringify([homework]), { unwrapped: true, rawType: 'string', promoted: 6 }],
  ['no JSON', '[{', { unwrapped: false, rawType: 'string', promoted: 0 }],
  ['an empty list', [], { unwrapped: false, rawType: 'array', promoted: 0 }],
])('takes the fields out of %s', (_, homeworks, repair) => {
  const args: Record<string, unknown> = { homeworks };
  expect(unwrapHomeworksWrapper(args)).toEqual(repair);
  expect(args).toEqual(repair.unwrapped ? homework : { homeworks });
});

test('what is given outside of the wrapper counts, and the level of difficulty stays inside', () => {
  const args = { title: '我的', homeworks: { ...homework, difficultyLevel: 'hard' } };
  expect(unwrapHomeworksWrapper(args)).toMatchObject({ promoted: 5 });
  expect(args).toEqual({ ...homework, title: '我的' });
});

test.each([
  [{ steps: ['1. 选择角色'] }, '序号'],
  [{ steps: ['第一步：选择角色'] }, '序号'],
  [{ steps: ['选择角色\n点击绿旗'] }, '换行'],
  [{ steps: ['选择角色；点击绿旗'] }, '分号'],
  [{ steps: ['字'.repeat(61)] }, '60'],
  [{ steps: ['字'.repeat(60), '10 个积木', '等待 3.5 秒', '3.5 秒后移动'] }, undefined],
  [{ knowledge_points: [{ key: 'loop', description: '重复', weight: 1 }] }, '中文'],
  [{ knowledge_points: [] }, '为空'],
  [{ durationMinutes: 0 }, 'durationMinutes'],
  [{}, undefined],
])('%j breaks the rule about %s', (values, rule) => {
  const broken = findBrokenRule({ ...homework, ...values });
  if (rule) expect(broken).toContain(rule);
  else expect(broken).toBeUndefined();
});

test('the item holds the time in seconds', () => {
  const item = buildHomeworkItem({ ...homework, difficultyLevel: 'easy' });
  expect(item).toMatchObject({ homework_name: '寻宝', software_id: 1 });
  const config = { duration: 600, frequency: 30, difficultyLevel: 'easy' };
  expect(JSON.parse(item.collection_config)).toEqual(config);
});

test.each([
  [GENERATE_LABEL, new TypeError('x is undefined'), '「作业生成出现参数结构异常'],
  ['确认作业', 'steps.map is not a function', '「作业确认出现参数结构异常'],
  [GENERATE_LABEL, new Error('HTTP 500'), '生成作业失败: HTTP 500'],
])('%s: %s', (label, error, text) => {
  const quiet = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  onTestFinished(() => quiet.mockRestore());
  expect(handleHomeworkToolError('event', label, 'title', error, 0)).toContain(text);
});

test('records are read in both of their forms, and rubbish gives none', () => {
  const records = [{ ai_response: '好', started_at: 5, homework_data: { timestamp: 7 } }, null];
  expect(parseCollectionRecords(JSON.stringify({ success: true, records }))).toEqual([
    {
      id: '',
      status: '',
      aiResponse: '好',
      startedAt: 5,
      completedAt: null,
      homeworkData: { sessionId: '', timestamp: 7, source: '', data: {} },
    },
    expect.objectContaining({ aiResponse: null, startedAt: 0, homeworkData: null }),
  ]);
  for (const raw of [
    null,
    '',
    '<html>',
    'null',
    '{"success":false,"records":[{}]}',
    '{"success":true}',
  ]) {
    expect(parseCollectionRecords(raw)).toEqual([]);
  }
});

test('a practice without anything has its defaults, and dates are those of the schools', () => {
  const practices = [{}, { EvaluationScore: 88, ClosedAt: '2026-01-31T20:05:00Z' }];
  const [empty, closed] = parseRecentPractices(JSON.stringify({ success: true, practices }));
  expect(empty).toEqual({
    homeworkName: '未命名练习',
    score: '0',
    status: 'unknown',
    closedAt: null,
  });
  expect(closed).toMatchObject({ score: '88', closedAt: expect.stringMatching(/02.*01|01.*02/) });
  expect(formatDateCST('soon')).toBe('soon');
  expect(formatDateCST('')).toBe('-');
});
