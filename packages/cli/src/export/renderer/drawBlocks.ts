/*
 * Turns one block of a session into the element that stands for it on the page. The kind of the
 * block chooses the shape: prose goes through drawText, pictures become data URLs, and permissions
 * and tool calls are both brought into the form of a Step, so that drawStep can build them alike.
 * A step has a heading made of its title and input, and a body of input, diffs and result. It can
 * be folded only when that body has something in it.
 */
import { drawPatch } from '../../richText/drawPatch.ts';
import { element, fold, type PageElement, type PageNode } from '../../richText/pageNode.ts';
import type { ExportBlock, FileDiff, ToolBlock, ToolInput } from '../document/documentTypes.ts';
import { describeToolInput } from '../view/describeToolInput.ts';
import { getLanguageFromPath } from '../view/fileLanguage.ts';
import { drawCode, drawText } from './drawText.ts';

export function drawBlock(block: ExportBlock): PageElement {
  switch (block.kind) {
    case 'assistant':
      return element('div.assistant', ...drawText(block.text));
    case 'thinking':
      // Models give each thought a heading; nothing else of Markdown is worth its place here.
      return drawThoughts(block.text.trim().replace(/^\*\*(.+?)\*\*/gm, '$1'));
    case 'user':
      return element('div.text', block.text);
    case 'notice':
    case 'gap':
      return element(`div.${block.kind}`, block.text);
    case 'image':
      return drawPicture(block);
    case 'shell':
      return element(
        'pre.shell',
        element('b', `$ ${block.command}`),
        `\n${block.output}`.trimEnd(),
      );
    case 'permission':
      return drawStep({ ...block, mark: OUTCOMES[block.outcome], classes: 'failed' });
    case 'plan': {
      const entries = block.plan.entries.map(({ content, status }) =>
        element(`li.${status}`, `${SIGNS[status]} ${content}`),
      );
      return element('ul.plan', ...entries);
    }
    case 'tool': {
      const { status } = block;
      // An empty mark is dropped by drawStep, so a completed call has no word beside its title.
      // Both unfinished states read the same.
      const mark = {
        completed: '',
        failed: 'failed',
        pending: 'no result',
        in_progress: 'no result',
      };
      return drawStep({ ...block, mark: mark[status], classes: status });
    }
  }
}

function drawThoughts(text: string): PageElement {
  // The length of the first line is also the place where the rest begins. That holds only for text
  // without blanks at its start, since firstLine drops them, and so the caller trims first.
  const first = firstLine(text);
  const title = element('span.title', first);
  const rest = text.slice(first.length).trim();
  return rest === ''
    ? element('div.row.thinking', title)
    : fold('row.thinking', [title], [element('div.text', rest)]);
}

const OUTCOMES = {
  approved: 'allowed',
  rejected: 'refused',
  cancelled: 'cancelled',
  expired: 'not answered in time',
  resolved: 'answered',
} as const;

const SIGNS = { pending: '☐', in_progress: '◐', completed: '☑' } as const;

function drawPicture({
  label,
  mimeType,
  data,
}: Extract<ExportBlock, { kind: 'image' }>): PageElement {
  // Only these four types with data present become a picture. Anything else, an SVG for instance,
  // shows its label as a notice.
  if (!data || !/^image\/(?:png|jpeg|webp|gif)$/.test(mimeType ?? '')) {
    return element('div.notice', label);
  }
  const picture = element('img');
  picture.attributes = { src: `data:${mimeType};base64,${data}`, alt: label };
  return picture;
}

interface Step extends Pick<ToolBlock, 'title' | 'input' | 'diffs' | 'result'> {
  mark: string;
  classes: string;
}

function drawStep({ input, diffs = [], result, mark, classes, ...step }: Step): PageElement {
  const icon = input?.kind === 'subagent_delegation' ? 'agent' : 'tool';
  const title = addInput(step.title, input);
  const line = firstLine(title);
  // Parts the name from what it works on: "Read: a.ts" gives "Read" in bold, then " a.ts". Without
  // a colon the whole line is the name, and the slice after it is empty.
  const colon = line.indexOf(': ');
  const name = colon < 0 ? line : line.slice(0, colon);
  const heading = element('span.title', element('b', name), line.slice(name.length + 1));
  // The title comes again in full only when the heading could not hold all of it, as with several
  // lines.
  const content = [
    ...(title === line ? [] : [element('pre', title)]),
    ...drawInput(input, title),
    ...diffs.map(drawDiff),
    ...drawResult(result, input),
  ];
  const head = [heading, ...(mark ? [element('span.mark', mark)] : [])];
  return content.length > 0
    ? fold(`row.${icon}.${classes}`, head, content)
    : element(`div.row.${icon}.${classes}`, ...head);
}

/** A call that could not even begin has a name only. */
function addInput(title: string, input: ToolInput | undefined): string {
  // A title that has a colon is left as it is. Otherwise "Shell" with the first input line "$ ls"
  // becomes "Shell: ls".
  const [given = ''] = input && !title.includes(':') ? describeToolInput(input, title) : [];
  return given ? `${title}: ${firstLine(given).replace(/^\$ /, '')}` : title;
}

function drawInput(input: ToolInput | undefined, title: string): PageNode[] {
  const lines = input ? describeToolInput(input, title) : [];
  return lines.length > 0 ? [element('pre', lines.join('\n'))] : [];
}

function drawResult(result: ToolBlock['result'], input: ToolInput | undefined): PageNode[] {
  // The text wins over the summary. Without either, or with an empty one, nothing is drawn, and
  // the step may then have no body to unfold.
  const text = result && ('text' in result ? result.text : 'summary' in result && result.summary);
  if (!text) return [];
  if (input?.kind === 'subagent_delegation') return [element('div.assistant', ...drawText(text))];
  // Only for a file that was read does the path tell the language; other results pass an empty
  // one.
  const language = input?.kind === 'file_read' ? getLanguageFromPath(input.path) : '';
  return [element('pre', ...drawCode(text.trimEnd(), language))];
}

export function drawDiff({ path, patch }: FileDiff): PageElement {
  return element('pre.diff', element('b', path), ...drawPatch(patch));
}

export function firstLine(text: string): string {
  return text.trimStart().split('\n', 1)[0] ?? '';
}
