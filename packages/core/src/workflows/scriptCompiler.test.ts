/*
 * Checks the way from the text of a script to what may run: reading the metadata literal, cutting
 * it out, compiling the rest, and describing errors by the author's lines. The sources are
 * compiled or parsed but never run. A last test covers the limits on arguments.
 */
import { expect, test } from 'vitest';
import { parseWorkflowMetaLiteral } from './metaLiteral.ts';
import {
  clampSourceFrame,
  compileWorkflowScript,
  describeWorkflowCompileError,
  extractAndStripMeta,
  validateArgs,
} from './scriptCompiler.ts';

test.each([
  [
    "{ name: 'x', 'b': `l\r\n\\`2`, /* c */ c: [1e3, -2.5, true, null,], // d\n }",
    { name: 'x', b: 'l\n`2', c: [1000, -2.5, true, null] },
  ],
  ['{ get: 1, "\\x41\\u{1f600}": {}, a: 1, a: 2 }', { get: 1, 'A😀': {}, a: 2 }],
  ["{ name: 'a' + 'b' }", 'expected "," or "}" at position 12 (near "{ name: \'a\' + \'b\' }")'],
  ['{ name }', 'expected ":" after key'],
  ['{ ...base }', 'spread is not allowed'],
  ['{ [k]: 1 }', 'computed keys are not allowed'],
  ['{ run() {} }', 'methods are not allowed'],
  ['{ get name() {} }', 'getters are not allowed'],
  ['{ phases: [ , ] }', 'missing array element'],
  ['{ a: /x/ }', 'regular expressions are not allowed'],
  ['{ a: truex }', 'unsupported value'],
  ['{ a: 0x10 }', 'unsupported numeric literal'],
  ['{ a: .5 }', 'unsupported value'],
  ['{ a: 1e }', 'unsupported numeric literal'],
  ['{ a: `${x}` }', 'template substitutions are not allowed'],
  ["{ a: 'b\nc' }", 'unterminated string'],
  ['{ /* a }', 'unterminated comment'],
  [`{ a: ${'['.repeat(20)} }`, 'nested too deeply'],
])('meta %j', (source, expected) => {
  // An expected text is part of the error message, any other value is the parsed result. Comparing
  // as JSON also checks the order of the keys.
  if (typeof expected === 'string') {
    expect(() => parseWorkflowMetaLiteral(source)).toThrow(expected);
  } else {
    expect(JSON.stringify(parseWorkflowMetaLiteral(source))).toBe(JSON.stringify(expected));
  }
});

/**
 * The comment and the name each hold a brace that must not be counted.
 */
const META = `// What it does: {
export const meta = {
  name: 'a}', description: "b",
};
`;

test('meta is read, and nothing of it runs', () => {
  // The comment before the statement stays, and so does the line break after its semicolon, hence
  // the two breaks before `x`.
  expect(extractAndStripMeta(`${META}x`)).toEqual({
    stripped: '// What it does: {\n\nx',
    meta: { name: 'a}', description: 'b' },
  });
  expect(extractAndStripMeta('1').meta).toBeNull();
  expect(() => extractAndStripMeta('export const meta = { name: f() }')).toThrow(
    'invalid meta object literal: unsupported value',
  );
  expect(() => extractAndStripMeta("export const meta = { name: 'x' }")).toThrow(
    'meta.description',
  );
  // Read in more than one way, this would take longer than anybody waits.
  expect(extractAndStripMeta('/**/ // /**/\n'.repeat(5000)).meta).toBeNull();
});

function describe(source: string): string {
  try {
    compileWorkflowScript(source);
    return 'compiled';
  } catch (error) {
    return describeWorkflowCompileError(error, source.split('\n').length);
  }
}

test('an error names the line of the author and shows the place', () => {
  expect(describe(`${META}const x = 1;\nreturn x;`)).toBe('compiled');
  expect(describe(`${META}const x = 1;\nconst y: string = 'a';`)).toMatch(
    /^line 6\nconst y: string = 'a';\n {6,}\^\nSyntaxError: Missing initializer/,
  );
  expect(describe('if (a) {\n')).toContain('The script ends with unmatched');
  // Of 401 characters with the caret at 200, the window of 120 begins at 140: 60 before the mark,
  // the mark and 59 after it. The caret moves to 61 because of the leading ellipsis.
  expect(clampSourceFrame(`${'a'.repeat(200)}!${'b'.repeat(200)}`, `${' '.repeat(200)}^`)).toBe(
    `…${'a'.repeat(60)}!${'b'.repeat(59)}…\n${' '.repeat(61)}^`,
  );
});

test('arguments must be writable as text', () => {
  const nest = (depth: number): unknown => (depth === 0 ? 1 : [nest(depth - 1)]);
  // The number inside 64 arrays is checked at depth 64, which is still allowed; one more array
  // brings it to 65.
  expect(() => validateArgs(nest(64))).not.toThrow();
  expect(() => validateArgs(nest(65))).toThrow('max nesting depth of 64');
  const circle: { self?: unknown } = {};
  circle.self = circle;
  expect(() => validateArgs(circle)).toThrow('circular reference');
  expect(() => validateArgs({ f() {} })).toThrow('functions are not allowed');
  expect(() => validateArgs([1n])).toThrow('BigInt');
});
