/*
 * Draws what a permission question is about, and tells whether a yes may come before it was read
 * to the end. Notes from the call's content stand first, then the first of these that exists: file
 * changes, a plan, or the command with the other input fields. Both exported functions read the
 * same texts and drop those that merely repeat the input, so a text that is drawn as a note also
 * makes isForSkimming false.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { fenceText } from '@tarn-code/core/utils/text/fencedText';
import type { PermissionBlock } from '../../daemonClient/transcript/transcriptState.ts';
import { makePlanVisible } from '../../text/visiblePlan.ts';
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
  // A field called "plan" in the input of another tool is no plan, and is listed among the other
  // fields.
  const plan = tool?.toolName === 'exit_plan_mode' ? readText(input, 'plan') : undefined;
  // Such as a warning, or the script of which the arguments name only the file.
  const notes = readTexts(toolCall)
    .filter(text => !isShownBelow(text, input))
    .map(text => <Markdown key={text} text={text} />);
  if (changes.length > 0) {
    return (
      <>
        {notes}
        {changes.map(change => (
          <Diff key={change.path} {...change} folder={folder} />
        ))}
      </>
    );
  }
  // An empty plan goes on to the list of fields as well.
  if (plan) {
    return (
      <>
        {notes}
        <Markdown text={makePlanVisible(plan)} />
      </>
    );
  }
  // Without a command, a description is a field like the others and keeps its name in the list.
  const description = command === undefined ? undefined : readText(input, 'description');
  const shownApart = command === undefined ? [] : ['command', 'description'];
  // Only texts that are drawn apart are taken out. Of { command: "ls", description: 5, timeout: 10
  // } the list keeps description, which is no text, and timeout.
  const fields = (isRecord(input) ? Object.entries(input) : []).filter(
    ([name, value]) => typeof value !== 'string' || !shownApart.includes(name),
  );
  return (
    <>
      {notes}
      {command !== undefined && <pre class="command">{makeCommandVisible(command)}</pre>}
      {description && <p class="soft">{makeVisible(description)}</p>}
      {fields.length > 0 && (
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

/** Nothing of a change or a plan runs, so nobody has to read it to its end. Notes may be warnings. */
export function isForSkimming(question: PermissionBlock): boolean {
  const { toolCall, tool } = question;
  const isPlan = tool?.toolName === 'exit_plan_mode';
  // A command or another tool call ends here: it has to be read.
  if (!isPlan && readChanges(question).length === 0) return false;
  const input = readMember(toolCall, 'rawInput');
  // A single text that says something new is enough for false. With no texts at all, every() gives
  // true.
  return readTexts(toolCall).every(text => isShownBelow(text, input));
}

function readTexts(toolCall: unknown): string[] {
  const content = readMember(toolCall, 'content');
  const texts = (Array.isArray(content) ? content : []).flatMap(
    part => readText(readMember(part, 'content'), 'text') || [],
  );
  // The text serves as the key of its note, so it may occur just once: "a", "a", "b" become "a",
  // "b". Empty texts are already gone.
  return [...new Set(texts)];
}

/** Agents repeat there what is too long for a title. */
function isShownBelow(text: string, input: unknown): boolean {
  // The comparison is exact and uses the same visible forms in which the input is drawn. A text
  // with one more word is therefore a note, and is shown.
  const command = readText(input, 'command');
  const plan = readText(input, 'plan');
  return (
    (command !== undefined && text === fenceText(makeCommandVisible(command))) ||
    (plan !== undefined && text === makePlanVisible(plan)) ||
    text === fenceText(makeVisible(JSON.stringify(input, undefined, 2) ?? ''))
  );
}
