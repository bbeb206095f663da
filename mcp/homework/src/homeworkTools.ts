import { defineTool, type InputSchema, type Tool, ToolFailure } from '@tarn-code/mcp-shared/tools';
import { unwrapHomeworksWrapper } from './argumentRepair.ts';
import {
  buildHomeworkItem,
  findBrokenRule,
  type HomeworkArguments,
  hasRequiredFields,
} from './homeworkItem.ts';
import { createHomework, readRecords } from './homeworkServices.ts';
import {
  buildMissingFieldsErrorMessage,
  buildValidationFailureMessage,
  GENERATE_LABEL,
  handleHomeworkToolError,
  logMissingFields,
} from './modelMessages.ts';
import { parseCollectionRecords, parseRecentPractices } from './recordReaders.ts';

type HomeworkItem = ReturnType<typeof buildHomeworkItem>;

/**
 * Nothing is marked as required: a client that checks calls itself would refuse those with a wrapper, which
 * are repaired here, and all others without the example that shows the model how to call.
 */
const homeworkSchema: InputSchema = {
  type: 'object',
  properties: {
    title: { type: 'string', description: '必填。作业标题' },
    content: { type: 'string', description: '必填。作业内容，Markdown' },
    steps: {
      type: 'array',
      items: { type: 'string' },
      description: '必填。每项一个动作，禁含换行、分号和序号前缀，单项不超过 60 字',
    },
    evaluation_criteria: { type: 'string', description: '必填。评价标准' },
    durationMinutes: { type: 'number', description: '必填。时长，分钟' },
    knowledge_points: {
      type: 'array',
      items: {
        type: 'object',
        properties: {
          key: { type: 'string' },
          description: { type: 'string' },
          weight: { type: 'number' },
        },
      },
      description: '必填。知识点；key 和 description 必须中文',
    },
    difficultyLevel: { type: 'string', description: '可选。难度，例如 intermediate' },
  },
};

const studentId = { studentId: { type: 'string', description: '学生 id' } } as const;

export const homeworkTools: readonly Tool[] = [
  defineHomeworkTool({
    name: 'generate_homework',
    label: GENERATE_LABEL,
    description: '为 Scratch 编程课创建作业并发送到教学服务。所有字段直接放在顶层。',
    isReadOnly: false,
    finish: async item => {
      const answer = await createHomework(item);
      return `作业「${item.homework_name}」已创建。\n${answer}`;
    },
  }),
  defineHomeworkTool({
    name: 'clarify_homework',
    label: '确认作业',
    description: '检查作业并返回整理后的内容，供老师确认。不会创建作业。',
    isReadOnly: true,
    finish: async item =>
      `请把以下作业给老师确认；老师同意后，用相同的参数调用 generate_homework。\n${JSON.stringify(item, null, 2)}`,
  }),
  defineTool({
    name: 'get_collection_records',
    description: '读取学生的作品采集记录和 AI 评语。',
    isReadOnly: true,
    properties: studentId,
    required: ['studentId'],
    run: async args =>
      parseCollectionRecords(await readRecords('/collection-records', args.studentId)),
  }),
  defineTool({
    name: 'get_recent_practices',
    description: '读取学生最近的练习：名称、得分、状态和结束时间。',
    isReadOnly: true,
    properties: studentId,
    required: ['studentId'],
    run: async args => parseRecentPractices(await readRecords('/practices/recent', args.studentId)),
  }),
];

interface HomeworkTool {
  name: string;
  label: string;
  description: string;
  isReadOnly: boolean;
  finish(item: HomeworkItem): Promise<string>;
}

/**
 * Both tools take the same arguments, repair them, and tell the model how to correct the rest. These texts
 * are plain answers: clients show the lines of a failed result in a form that is hard to read.
 */
function defineHomeworkTool({ name, label, finish, ...tool }: HomeworkTool): Tool {
  return {
    ...tool,
    name,
    inputSchema: homeworkSchema,
    run: async args => {
      const startTime = Date.now();
      const { rawType } = unwrapHomeworksWrapper(args);
      if (!hasRequiredFields(args)) {
        logMissingFields(`${name}.missing_fields`, args, rawType, startTime);
        const tail = ['', `补全字段后重新调用 ${name}。`];
        return buildMissingFieldsErrorMessage(name, tail);
      }
      try {
        // A value of another type shows itself as a type error, and that has an answer of its own.
        const homework = args as unknown as HomeworkArguments;
        const brokenRule = findBrokenRule(homework);
        if (brokenRule) return buildValidationFailureMessage(brokenRule);
        return await finish(buildHomeworkItem(homework));
      } catch (error) {
        if (error instanceof ToolFailure) throw error;
        return handleHomeworkToolError(`${name}.failed`, label, args['title'], error, startTime);
      }
    },
  };
}
