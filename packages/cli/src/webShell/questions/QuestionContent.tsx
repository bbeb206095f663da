import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { PermissionBlock } from '../../daemonClient/transcript/transcriptState.ts';
import { makeCommandVisible, makeVisible } from '../../text/visibleText.ts';
import { Diff } from '../conversation/Diff.tsx';
import { Markdown } from '../conversation/Markdown.tsx';
import { readChanges } from './readChanges.ts';

/** All of what would happen. Nothing is left out, however long it is. */
export function QuestionContent({
  question,
  folder,
}: {
  question: PermissionBlock;
  folder: string;
}) {
  const { toolCall, tool } = question;
  const input = readMember(toolCall, 'rawInput');
  const changes = readChanges(question);
  const command = readText(input, 'command');
  const plan = tool?.toolName === 'exit_plan_mode' ? readText(input, 'plan') : undefined;
  if (changes.length > 0) {
    return (
      <>
        {changes.map(change => (
          <Diff key={change.path} {...change} folder={folder} />
        ))}
      </>
    );
  }
  if (plan) return <Markdown text={makeVisible(plan)} />;
  const description = readText(input, 'description');
  const fields = isRecord(input) ? Object.entries(input) : [];
  return (
    <>
      {command !== undefined && <pre class="command">{makeCommandVisible(command)}</pre>}
      {command !== undefined && description && <p class="soft">{makeVisible(description)}</p>}
      {command === undefined && fields.length > 0 && (
        <dl>
          {fields.map(([name, value]) => (
            <div key={name}>
              <dt>{makeVisible(name)}</dt>
              <dd>
                {makeVisible(typeof value === 'string' ? value : JSON.stringify(value, null, 2))}
              </dd>
            </div>
          ))}
        </dl>
      )}
    </>
  );
}
