/*
 * Words what the model reads when a homework call goes wrong, and logs two of the three cases.
 * Missing fields are logged by logMissingFields and answered with a sample call, a broken rule
 * gets the rule and a list of constraints, and an exception goes through handleHomeworkToolError,
 * which does both. The texts are returned rather than thrown, so they reach the client as ordinary
 * results.
 */
import { describeError, log } from '@tarn-code/mcp-shared/jsonLinesLog';
import { isGiven } from './argumentRepair.ts';

/**
 * Shared with the tool definition because handleHomeworkToolError compares labels with it: a
 * generating tool with any other label would get the wording for confirmation.
 */
export const GENERATE_LABEL = '生成作业';

/** Shows the model a whole call. The lines of `tail` follow the example. */
export function buildMissingFieldsErrorMessage(hint: string, tail: readonly string[]): string {
  return [
    '参数格式错误：缺少必填字段（title/content/steps/knowledge_points/evaluation_criteria/durationMinutes）。',
    '',
    '❌ 禁止把字段嵌进 homeworks/items/data/list 等 wrapper（数组/对象/JSON 字符串均禁）。',
    `✅ 正确调用示例（${hint}）：`,
    '{',
    '  "difficultyLevel": "intermediate",',
    '  "title": "Scratch 寻宝",',
    '  "content": "## 故事背景\\n...",',
    '  "steps": ["选择小猫角色", "添加绿旗启动积木"],',
    '  "evaluation_criteria": "代码完整 / 角色齐全 / 交互流畅",',
    '  "durationMinutes": 10,',
    '  "knowledge_points": [{"key":"循环","description":"用循环重复动作","weight":40}]',
    '}',
    ...tail,
  ].join('\n');
}

export function buildValidationFailureMessage(validationError: string): string {
  return [
    `参数校验失败：${validationError}`,
    '',
    '请按硬约束重新生成：',
    '  - knowledge_points.key/description 必须中文',
    '  - steps 多项拆分，每项一个动作，禁含换行/分号/序号前缀，单项 ≤60 字',
    '  - 修正后重调 generate_homework',
  ].join('\n');
}

export function logMissingFields(
  event: string,
  args: Readonly<Record<string, unknown>>,
  wrapperType: string | null,
  startTime: number,
): void {
  // Logs which fields were given, not what they hold, so the student's homework text stays out of
  // this entry.
  log('WARN', event, {
    hasTitle: isGiven(args['title']),
    hasContent: isGiven(args['content']),
    hasSteps: isGiven(args['steps']),
    hasKnowledgePoints: isGiven(args['knowledge_points']),
    hasEvaluationCriteria: isGiven(args['evaluation_criteria']),
    hasDurationMinutes: isGiven(args['durationMinutes']),
    hadHomeworksWrapper: wrapperType,
    elapsedMs: Date.now() - startTime,
  });
}

/** Logs a failure and says what the model is to do next. Arguments of a wrong shape get no second try. */
export function handleHomeworkToolError(
  event: string,
  label: string,
  title: unknown,
  error: unknown,
  startTime: number,
): string {
  const message = describeError(error);
  // The message is tested as well, for errors that carry such a text without being a TypeError.
  // "Cannot read propert" covers both "property" and "properties".
  const isShapeError =
    error instanceof TypeError ||
    /\.(?:map|forEach) is not a function|Cannot read propert/i.test(message);
  const elapsedMs = Date.now() - startTime;
  log('ERROR', event, { courseType: 'scratch', title, error: message, isShapeError, elapsedMs });
  if (!isShapeError) return `${label}失败: ${message}`;
  return [
    `${label}失败（参数结构异常）：${message}`,
    '重试相同参数不会成功。',
    '',
    '[NEXT] ❌ 禁止再次调用 generate_homework / clarify_homework。',
    label === GENERATE_LABEL
      ? '用一句话(<40字)告诉老师「作业生成出现参数结构异常，麻烦您再描述一下作业需求」，然后等老师下一条消息。'
      : '用一句话(<40字)告诉老师「作业确认出现参数结构异常，请再描述一下作业需求」，等老师下一条消息。',
  ].join('\n');
}
