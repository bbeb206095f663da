import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { DaemonStandaloneProtocolError } from '../daemonClientErrors.ts';

/** The fields of an answer, looked at one after the other: the first bad one fails it. */
export class AnswerChecks {
  readonly fields: Readonly<Record<string, unknown>>;
  private readonly label: string;

  constructor(answer: unknown, label: string, name = 'object') {
    this.label = label;
    this.fields = isRecord(answer) ? answer : this.fail(`expected ${name}`);
  }

  requireText(...names: string[]): this {
    return this.requireEach(names, 'string', value => typeof value === 'string');
  }

  requireBoolean(...names: string[]): this {
    return this.requireEach(names, 'boolean', value => typeof value === 'boolean');
  }

  requireTexts(...names: string[]): this {
    return this.requireEach(names, 'string[]', isTextList);
  }

  allowText(...names: string[]): this {
    return this.requireText(...this.given(names));
  }

  allowBoolean(...names: string[]): this {
    return this.requireBoolean(...this.given(names));
  }

  allowTexts(...names: string[]): this {
    return this.requireTexts(...this.given(names));
  }

  /** The elements of a list. */
  list(name: string): unknown[] {
    const value = this.fields[name];
    return Array.isArray(value) ? value : this.fail(`expected ${name}[]`);
  }

  requireSessionId(expected?: string): this {
    this.requireText('sessionId');
    const actual = this.fields['sessionId'];
    if (expected === undefined || actual === expected) return this;
    return this.fail(`expected sessionId ${expected}, received ${actual}`);
  }

  check(isGood: boolean, detail: string): this {
    return isGood ? this : this.fail(detail);
  }

  fail(detail: string): never {
    throw new DaemonStandaloneProtocolError(this.label, detail);
  }

  private given(names: readonly string[]): string[] {
    return names.filter(name => this.fields[name] !== undefined);
  }

  private requireEach(names: string[], kind: string, isGood: (value: unknown) => boolean): this {
    const bad = names.find(name => !isGood(this.fields[name]));
    return bad === undefined ? this : this.fail(`expected ${bad} ${kind}`);
  }
}

function isTextList(value: unknown): boolean {
  return Array.isArray(value) && value.every(each => typeof each === 'string');
}
