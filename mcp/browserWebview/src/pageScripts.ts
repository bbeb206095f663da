import { ToolFailure } from '@tarn-code/mcp-shared/tools';
import type { DevToolsConnection } from './devToolsConnection.ts';

export interface Evaluation {
  /** None when the script gives nothing. */
  value?: unknown;
  /** What the script has thrown. */
  exception?: string;
}

/** Runs a script in the page, waits for its promise, and gives its value. */
export async function evaluate(
  connection: DevToolsConnection,
  expression: string,
): Promise<Evaluation> {
  const { result, exceptionDetails } = (await connection.send('Runtime.evaluate', {
    expression,
    returnByValue: true,
    awaitPromise: true,
  })) as { result?: RemoteValue; exceptionDetails?: ExceptionDetails };
  return {
    value: result?.unserializableValue ?? result?.value,
    exception: exceptionDetails && describeException(exceptionDetails),
  };
}

interface RemoteValue {
  value?: unknown;
  /** A text for what JSON lacks, such as "NaN". */
  unserializableValue?: string;
}

interface ExceptionDetails {
  /** Mostly just "Uncaught". */
  text?: string;
  exception?: { description?: string };
}

function describeException(details: ExceptionDetails): string {
  const { text, exception } = details;
  const [reason] = exception?.description?.split('\n') ?? [];
  return [text, reason].filter(Boolean).join(' ') || JSON.stringify(details);
}

/** For scripts of ours, whose failure comes from what the model has put into them. */
export async function evaluateText(
  connection: DevToolsConnection,
  expression: string,
): Promise<string | undefined> {
  const { value, exception } = await evaluate(connection, expression);
  if (exception) throw new ToolFailure(`执行错误: ${exception}`);
  return value === undefined || value === null ? undefined : String(value);
}

/** Selects what a CSS selector matches, and tells of the first 20 elements. */
export function describeMatches(selector: string): string {
  return `(() => {
  const matches = [...document.querySelectorAll(${JSON.stringify(selector)})];
  const elements = matches.slice(0, 20).map(element => {
    const shown = { tag: element.tagName.toLowerCase(), text: (element.textContent || '').trim().slice(0, 100) };
    for (const name of ['id', 'className', 'href', 'type', 'value']) {
      // Some of these are objects in drawings.
      const value = element[name]?.baseVal ?? element[name];
      if (value) shown[name] = value;
    }
    return shown;
  });
  return JSON.stringify({ count: matches.length, elements });
})()`;
}

export function hasText(text: string): string {
  return `(document.body?.innerText || '').includes(${JSON.stringify(text)})`;
}
