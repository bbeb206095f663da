import { isGiven, REQUIRED_FIELDS } from './argumentRepair.ts';

export interface HomeworkArguments {
  title: string;
  content: string;
  steps: string[];
  evaluation_criteria: string;
  durationMinutes: number;
  knowledge_points: Array<{ key: string; description: string; weight: number }>;
  difficultyLevel?: string;
}

const SOFTWARE_IDS = { scratch: 1 };
const COLLECTION_FREQUENCY_SECONDS = 30;
const MAX_STEP_LENGTH = 60;

/** The record that the teaching service stores. */
export function buildHomeworkItem(args: HomeworkArguments) {
  const { title, content, steps, evaluation_criteria, knowledge_points, difficultyLevel } = args;
  return {
    homework_name: title.trim(),
    software_id: SOFTWARE_IDS.scratch,
    content,
    steps,
    evaluation_criteria,
    collection_config: JSON.stringify({
      duration: args.durationMinutes * 60,
      frequency: COLLECTION_FREQUENCY_SECONDS,
      ...(difficultyLevel ? { difficultyLevel } : {}),
    }),
    knowledge_points,
  };
}

export function hasRequiredFields(args: Readonly<Record<string, unknown>>): boolean {
  return REQUIRED_FIELDS.every(name => isGiven(args[name]));
}

/** Names the first rule that the homework breaks. */
export function findBrokenRule({
  steps,
  knowledge_points,
  durationMinutes,
}: HomeworkArguments): string | undefined {
  if (knowledge_points.length === 0) return 'knowledge_points 不能为空';
  const foreign = knowledge_points.findIndex(
    ({ key, description }) => !hasChinese(key) || !hasChinese(description),
  );
  if (foreign >= 0) return `knowledge_points[${foreign}] 的 key/description 不是中文`;

  for (const [index, step] of steps.entries()) {
    const fault = findStepFault(step.trim());
    if (fault) return `steps[${index}] ${fault}`;
  }
  if (steps.length === 0) return 'steps 不能为空';
  return Number(durationMinutes) > 0 ? undefined : 'durationMinutes 必须是大于 0 的数字';
}

function findStepFault(step: string): string | undefined {
  if (step === '') return '为空';
  if (/[\r\n]/.test(step)) return '含有换行';
  if (/[;；]/.test(step)) return '含有分号';
  if (NUMBERING.test(step)) return '带有序号前缀';
  return [...step].length > MAX_STEP_LENGTH ? `超过 ${MAX_STEP_LENGTH} 字` : undefined;
}

// "1. …", "2、…", "(3) …", "第四步：…", "五、…", "步骤 6 …", "① …"; but not "10 个积木" or "3.5 秒".
const NUMBERING =
  /^(?:[(（]?\d+[)）、]|\d+[.．:：](?!\d)|[一二三四五六七八九十]+、|第[\d一二三四五六七八九十]+步|步骤\s*[\d一二三四五六七八九十]|[①-⑳])/;

function hasChinese(text: string): boolean {
  return /\p{Script=Han}/u.test(text);
}
