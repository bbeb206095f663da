/**
 * Texts that outsiders write, such as the title of an issue, must not become part of a command: a workflow
 * puts them there before the shell reads it, so quotes don't help.
 */
import { isTooDeepYaml } from '@tarn-code/core/utils/text/yamlDepth';
import { LineCounter, parseDocument, visit } from 'yaml';
import type { LintFinding } from '../lib/reviewRecords.ts';
import { expressionsOf, type HereDocument, stripQuoted } from './shellScan.ts';

/** Such texts in the commands of a workflow. Nothing when the file can't be read. */
export function findInjections(text: string): Array<Omit<LintFinding, 'inDiff'>> | undefined {
  if (text.length > MAX_LENGTH || isTooDeepYaml(text)) return undefined;
  const counter = new LineCounter();
  const document = parseDocument(text, { lineCounter: counter });
  if (document.errors.length > 0) return undefined;
  const findings: Array<Omit<LintFinding, 'inDiff'>> = [];
  visit(document, {
    Pair(_, { key, value }) {
      if (!isScalar(key) || key.value !== 'run' || !isScalar(value) || !value.range) return;
      const [start = 0, end = start] = value.range;
      const first = counter.linePos(start).line;
      const lines = text.slice(start, end).split('\n');
      // The text begins on the line behind `run: |`.
      for (const [index, expression] of findForeignExpressions(lines)) {
        findings.push({
          line: first + index,
          code: 'foreign-text-in-command',
          level: 'error',
          message: `${expression} is filled by outsiders and becomes part of the command. Pass it by a variable of \`env\`, and quote that.`,
        });
      }
    },
  });
  return findings;
}

/** More than people write. Of signs without sense, a longer text would keep the reader busy for hours. */
const MAX_LENGTH = 100_000;

interface Scalar {
  value: unknown;
  range?: readonly number[] | null;
}

function isScalar(node: unknown): node is Scalar {
  return typeof node === 'object' && node !== null && 'value' in node;
}

/** By the index of the line. */
function findForeignExpressions(lines: readonly string[]): Array<[number, string]> {
  const found: Array<[number, string]> = [];
  const documents: HereDocument[] = [];
  let open: string | undefined;
  for (const [index, line] of lines.entries()) {
    let code = line;
    if (documents.length > 0) {
      // Neither a quote nor `#` means anything there.
      if (line.trim() === documents[0]?.word) documents.shift();
    } else {
      code = dropComment(line, open);
      const stripped = stripQuoted(line, open);
      open = stripped.open;
      documents.push(...stripped.heredocs);
    }
    const isForeign = (expression: string) => FOREIGN_TEXT.test(withDots(expression));
    // A text of several lines leaves the comment with its second one.
    const isLong = (expression: string) => LONG_TEXT.test(withDots(expression));
    const expressions = [
      ...expressionsOf(code).filter(isForeign),
      ...expressionsOf(line.slice(code.length)).filter(it => isForeign(it) && isLong(it)),
    ];
    for (const expression of expressions) found.push([index, expression]);
  }
  return found;
}

/** The code of a line with its quoted parts: the expression counts there, too. */
function dropComment(line: string, open: string | undefined): string {
  for (let at = line.indexOf('#'); at >= 0; at = line.indexOf('#', at + 1)) {
    const before = stripQuoted(line.slice(0, at), open);
    const isComment = before.open === undefined && /^$|\s/.test(line.charAt(at - 1));
    if (isComment) return line.slice(0, at);
  }
  return line;
}

/** `github['event'].issue["title"]` and `github.event.issue.title` are the same. */
function withDots(expression: string): string {
  return expression.replace(/\[\s*['"]?([\w*-]+)['"]?\s*\]/g, '.$1');
}

const FOREIGN_TEXT =
  /github\.(?:head_ref|event\.(?:[\w.*-]{1,200}\.)?(?:title|body|ref|label|name|message|email|head_branch|default_branch|page_name|display_title))\b|toJSON\(\s*github(?:\.event)?\s*\)/i;
const LONG_TEXT = /\.(?:body|message)\b|toJSON/i;
