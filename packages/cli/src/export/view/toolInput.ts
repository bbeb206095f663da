/** What a call was asked to do, as far as a reader needs it: the arguments themselves stay private. */
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { ExportDocumentBudget } from '../document/documentBudget.ts';
import type { ToolInput } from '../document/documentTypes.ts';

/** Nothing for calls whose title says it all. */
export function toToolInput(
  toolName: string,
  args: unknown,
  budget: ExportDocumentBudget,
): ToolInput | undefined {
  const read = (name: string) => readText(args, name);
  const show = (name: string) => budget.plainText(read(name) ?? '');
  switch (toolName) {
    case ToolNames.ASK_USER_QUESTION:
      return toQuestions(readMember(args, 'questions'), budget);
    case ToolNames.AGENT:
      return {
        kind: 'subagent_delegation',
        agentName: show('subagent_type'),
        task: show('prompt'),
      };
    case ToolNames.READ_FILE: {
      const path = read('file_path');
      const [offset, limit] = ['offset', 'limit'].map(name => readMember(args, name));
      const range = {
        ...(typeof offset === 'number' && { offset }),
        ...(typeof limit === 'number' && { limit }),
      };
      if (path === undefined) return undefined;
      const hasRange = Object.keys(range).length > 0;
      return { kind: 'file_read', path: budget.path(path), ...(hasRange && { range }) };
    }
    case ToolNames.WEB_FETCH:
      return read('url') === undefined
        ? undefined
        : { kind: 'web_fetch', url: budget.link(read('url') ?? '') };
    default:
      return read('command') === undefined
        ? undefined
        : {
            kind: 'command',
            command: show('command'),
            ...(read('directory') && { cwd: budget.path(read('directory') ?? '') }),
          };
  }
}

function toQuestions(given: unknown, budget: ExportDocumentBudget): ToolInput | undefined {
  if (!Array.isArray(given)) return undefined;
  const show = (value: unknown, name: string) => {
    const text = readText(value, name);
    return text ? { [name]: budget.plainText(text) } : {};
  };
  const questions = budget.array(given.filter(isRecord)).map(question => {
    const options = readMember(question, 'options');
    return {
      ...show(question, 'header'),
      question: budget.plainText(readText(question, 'question') ?? ''),
      options: budget.array(Array.isArray(options) ? options : []).map(option => ({
        label: budget.plainText(readText(option, 'label') ?? ''),
        ...show(option, 'description'),
      })),
    };
  });
  return { kind: 'ask_user_question', questions };
}
