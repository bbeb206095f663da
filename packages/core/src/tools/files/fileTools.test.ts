/*
 * Runs the edit and write tools on real files in a temporary folder, and checks both what ends up
 * on the disk and what the model is told. Folder and Config are made anew for each test, so read
 * records and approval modes don't carry over. The helper `write` also records the file as read,
 * while a bare writeFileSync stands for a change the model has not seen. Failures may be thrown or
 * returned: `run` turns the returned ones into thrown ones, and `attempt` reduces both to a
 * message and a type.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Config } from '../../config/config.ts';
import type { ModifiableDeclarativeTool } from '../../ide/modifyWithEditor.ts';
import { PermissionManager } from '../../permissions/permissionManager.ts';
import { rememberUsedKeys } from '../../secrets/usedKeys.ts';
import { createFileHistoryService } from '../../sessions/fileHistory/createFileHistory.ts';
import type { ToolInvocation } from '../base/toolBase.ts';
import { StructuredToolError } from '../base/toolBase.ts';
import { ToolConfirmationOutcome, type ToolResult } from '../base/toolTypes.ts';
import { EditTool } from './editTool.ts';
import { WriteFileTool } from './writeFileTool.ts';

/**
 * The controller is not kept, so nothing can abort this signal and all calls can share it.
 */
const { signal } = new AbortController();
let folder: string;
let config: Config;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'file-tools-'));
  mkdirSync(join(folder, 'work'));
  // Set before the Config is made, so that a home looked up from then on lies in the temporary
  // folder and is removed with it.
  vi.stubEnv('TARN_HOME', join(folder, 'home'));
  config = new Config({ targetDir: join(folder, 'work'), sessionId: 'session' });
  config.createFileHistoryService = createFileHistoryService;
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

const UTF16 = Buffer.from('\ufeffone\r\ntwo\r\n', 'utf16le');
/**
 * In Windows-1252 the bytes 0x93 and 0x94 are curly quotes. Node's 'latin1' writes each of these
 * characters as the one byte of the same number, which builds such a file without an encoder for
 * it.
 */
const WINDOWS_1252 = Buffer.from('caf\xe9 \x93quoted\x94\nna\xefve\nend\n', 'latin1');

// The new text brings a bare LF. In the file that has CR LF throughout it must come out as CR LF;
// where line ends are mixed or doubled it stays LF, and the old ones around it keep their bytes.
test.each([
  ['UTF-16 with mark and CR LF', UTF16, Buffer.from('\ufeffone\r\n2\r\nthree\r\n', 'utf16le')],
  ['UTF-8 with mark', '\ufeffone\ntwo\n', '\ufeffone\n2\nthree\n'],
  ['both kinds of line ends', 'one\r\ntwo\nlast\r', 'one\r\n2\nthree\nlast\r'],
  ['line ends converted twice', 'one\r\r\ntwo\r\r\nlast', 'one\r\r\n2\nthree\r\r\nlast'],
])('an edit keeps the form of a file: %s', async (_name, before, after) => {
  write('a.txt', before);
  const result = await edit('two', '2\nthree');
  expect(result.llmContent).toBe('Changed a.txt:2.');
  // Compares bytes, since a decoded text could hide a lost mark or a changed line end. Buffer.from
  // takes the strings as well as the buffers of the table.
  expect(readFileSync(at('a.txt'))).toEqual(Buffer.from(after));
});

test('an edit says where, and what stands there only when the model can not know it', async () => {
  write('a.txt', 'say “hi”\nb\nx\nx\n');
  expect((await edit('b', 'c')).llmContent).toBe('Changed a.txt:2.');
  // The file has curly quotes and the call straight ones, so the text had to be fitted and the
  // answer shows it. The c below it comes from the edit before.
  expect((await edit('say "hi"', 'say "hi" twice')).llmContent).toContain('say "hi" twice\nc');
  const many = Array.from({ length: 30 }, (_, at) => `x\n${at}\n${at}\n${at}\n${at}\n`);
  write('a.txt', many.join(''));
  const { llmContent } = await edit('x', 'y', { replace_all: true });
  expect(llmContent).toMatch(/^Changed a\.txt:1, [\d, ]+ and further lines\.$/);
});

test('an edit leaves a Windows-1252 file in its encoding, or alone', async () => {
  write('a.txt', WINDOWS_1252);
  await edit('end', 'für immer');
  // Read as latin1, each byte is one character, so this compares bytes: the ü must be the single
  // byte 0xfc, and the old quotes must be untouched.
  const expected = WINDOWS_1252.toString('latin1').replace('end', 'f\xfcr immer');
  expect(readFileSync(at('a.txt'), 'latin1')).toBe(expected);
  // These characters have no bytes in Windows-1252. The edit must fail before it writes, which
  // leaves the result of the first one in place.
  await expect(edit('immer', '永遠')).rejects.toThrow("don't exist in the file's encoding");
  expect(readFileSync(at('a.txt'), 'latin1')).toBe(expected);
});

test.each([
  ['one stray byte in ASCII', 'one\n\xff\ntwo\n'],
  ['one stray byte in UTF-8', 'h\xc3\xa9llo w\xc3\xb6rld\n\xe9\ntwo\n'],
])('a file with bytes that are no text is refused: %s', async (_name, latin1) => {
  // The strings stand for bytes, one per character. The edit is about another line than the stray
  // byte, but writing means encoding the whole text again, so it is refused.
  write('a.txt', Buffer.from(latin1, 'latin1'));
  expect((await attempt(() => edit('two', '2'))).message).toContain('bytes that are no text');
  expect(readFileSync(at('a.txt'), 'latin1')).toBe(latin1);
});

// The file 'a b a a' holds no x and three times a. An empty old text is for new or empty files, so
// here the answer names the other tool.
test.each([
  ['x', 'y', 'old_string was not found', 'invalid_tool_params'],
  ['a', 'a', 'are the same', 'invalid_tool_params'],
  ['a', 'b', 'found 3 times', 'invalid_tool_params'],
  ['', 'b', 'use write_file', 'invalid_tool_params'],
])('refuses to replace %j by %j', async (oldString, newString, message, type) => {
  write('a.txt', 'a b a a');
  expect(await attempt(() => edit(oldString, newString))).toEqual({
    message: expect.stringContaining(message),
    type,
  });
  expect(read('a.txt')).toBe('a b a a');
});

test.each([
  [
    'const total = sum(lines, 2);',
    'The lines most like it are 1-3:\na();\nconst total = sum(rows, 2);',
  ],
  ['b();', 'found 2 times in .*, first on the lines 3, 5\\.'],
])('an edit that can not be made says where to look: %s', async (oldString, message) => {
  write('a.txt', 'a();\nconst total = sum(rows, 2);\nb();\nc();\nb();\n');
  const attempted = await attempt(() => edit(oldString, 'x'));
  // Parentheses would form groups in a pattern, so each becomes a dot, which matches any
  // character. The `.*` and `\\.` of the table keep their meaning.
  expect(attempted.message).toMatch(new RegExp(message.replace(/[()]/g, '.')));
});

test('all occurrences are replaced only when they are the same text', async () => {
  write('a.txt', 'a b a');
  await edit('a', 'c', { replace_all: true });
  expect(read('a.txt')).toBe('c b c');
  // Two places match "x" only when kinds of quotes are ignored, and they differ from each other.
  // Replacing both would treat different texts as one.
  write('a.txt', '“x”\n"y"\n”x“\n');
  const { message } = await attempt(() => edit('"x"', 'z', { replace_all: true }));
  expect(message).toContain('differ in blanks or special characters');
});

test('a missing file is created only for an empty old text', async () => {
  const tool = new EditTool(config);
  // The folder `new` is missing too, so the call with an empty old text has to make it as well.
  const missing = { file_path: 'new/a.txt', old_string: 'a', new_string: 'b' };
  const { type } = await attempt(() => tool.build(missing).execute(signal));
  expect(type).toBe('file_not_found');
  await tool.build({ ...missing, old_string: '' }).execute(signal);
  expect(read('new/a.txt')).toBe('b');
  // The agent wrote it, so it may change it.
  await tool.build({ ...missing, old_string: 'b', new_string: 'c' }).execute(signal);
  expect(read('new/a.txt')).toBe('c');
});

test('what the model has not seen is not changed, nor what somebody else has changed since', async () => {
  writeFileSync(at('a.txt'), 'one');
  expect((await attempt(() => edit('1', '2'))).message).toContain('has not been read');
  see('a.txt');
  // Too long to be shown with a refusal.
  writeFileSync(at('a.txt'), `one more${'.'.repeat(6_000)}`);
  expect((await attempt(() => edit('1', '2'))).message).toContain('has changed since');
  // As `sed -i` does it, and many formatters.
  writeFileSync(at('b.txt'), read('a.txt'));
  // The rename puts a different file under the known path. The answer must still be that the file
  // has changed, and not that it was never read.
  renameSync(at('b.txt'), at('a.txt'));
  expect((await attempt(() => edit('1', '2'))).message).toContain('has changed since');

  // Seen in part, which is enough to edit but not to overwrite. The edit below passes this on, as
  // writeChangedText records the file as fully known only if it was so before.
  see('a.txt', false);
  const overwrite = new WriteFileTool(config).build({ file_path: 'a.txt', content: 'new' });
  expect((await attempt(() => overwrite.execute(signal))).message).toContain('Only a part');
  await edit('one', 'two');
  // Changing a part does not make the rest known.
  expect((await attempt(() => overwrite.execute(signal))).message).toContain('Only a part');
  expect(read('a.txt')).toMatch(/^two more\./);
});

test('what another program writes during the edit is not lost', async () => {
  write('a.txt', 'one\n');
  const history = config.getFileHistoryService()!;
  // Its copy is made after the text was read, and takes longest.
  const copying = vi.spyOn(history, 'trackEdit').mockImplementationOnce(async () => {
    // trackEdit runs after the edit was calculated and checked, and before the new text is
    // written. A change made here gets past all earlier checks, so the write itself has to notice
    // it.
    write('a.txt', 'one\nof another program\n');
  });
  expect((await attempt(() => edit('one', '1'))).message).toContain('at the same moment');
  expect(copying).toHaveBeenCalledOnce();
  expect(readFileSync(at('a.txt'), 'utf8')).toBe('one\nof another program\n');
});

test('an edit that is refused shows the lines it is about, which then count as read', async () => {
  const lines = Array.from({ length: 30 }, (_, index) => `line ${index + 1};`);
  writeFileSync(at('a.txt'), lines.join('\n'));
  const { message } = await attempt(() => edit('line 20;', 'new'));
  expect(message).toContain('has not been read in this session. Lines 15-25 are now');
  expect(message).toContain(`\n${lines.slice(14, 25).join('\n')}`);
  // The same call again: it passes now, because the refusal has shown the lines it needs.
  await edit('line 20;', 'new');
  expect(read('a.txt')).toContain('line 19;\nnew\nline 21;');
  // Replacing everything needs the whole file to be known, and only a part is. This refusal shows
  // all 30 lines, so the same call succeeds when repeated.
  const overwrite = new WriteFileTool(config).build({ file_path: 'a.txt', content: 'new' });
  const { message: whole } = await attempt(() => overwrite.execute(signal));
  expect(whole).toMatch(
    /^Only a part [\s\S]* counts as read\.[\s\S]*\nline 1;\n[\s\S]*\nline 30;$/,
  );
  await overwrite.execute(signal);
  expect(read('a.txt')).toBe('new');
});

test.each([
  // A line was changed since, of which the model still knows the old words.
  ['  const total = add(one, two);', 'Lines 10-20 ', 'const total = add(one, three);'],
  ['gone', 'Read the file first', ''],
])(
  'an edit of %j, which does not stand in the file, shows what may be meant',
  async (from, message, line) => {
    const lines = Array.from({ length: 600 }, (_, index) => `line ${index + 1};`);
    lines[14] = '  const total = add(one, three);';
    writeFileSync(at('a.txt'), lines.join('\n'));
    const { message: long } = await attempt(() => edit(from, 'new'));
    expect(long).toContain(message);
    expect(long).toContain(line);
    // A short file is shown whole, even when nothing in it is like the quote.
    writeFileSync(at('b.txt'), 'short\ntext\n');
    const call = { file_path: 'b.txt', old_string: from, new_string: 'x' };
    const { message: short } = await attempt(() =>
      new EditTool(config).build(call).execute(signal),
    );
    const twice = { ...call, file_path: 'c.txt' };
    writeFileSync(at('c.txt'), `${from}\n`.repeat(2));
    const again = await attempt(() => new EditTool(config).build(twice).execute(signal));
    expect(again.message).toContain('old_string was found 2 times');
    expect(short).toMatch(/old_string was not found: quote these lines instead\.\nshort\ntext/);
  },
);

test('a refused edit shows nothing of a file that may not be read unasked', async () => {
  writeFileSync(at('a.txt'), 'secret: 1');
  writeFileSync(join(folder, 'outside.txt'), 'secret: 1');
  for (const rules of [{ permissionsAsk: ['Read(a.txt)'] }, { permissionsDeny: ['Read(a.txt)'] }]) {
    // The rules are given to a new Config, which replaces the shared one for the rest of the test.
    config = new Config({ targetDir: join(folder, 'work'), sessionId: 'session', ...rules });
    config.permissionManager = new PermissionManager(config);
    // No rule names the second file, but it lies outside the working folder, which must be enough
    // to keep its text back.
    for (const file_path of ['a.txt', '../outside.txt']) {
      const call = { file_path, old_string: 'secret', new_string: 'x' };
      const { message } = await attempt(() => new EditTool(config).build(call).execute(signal));
      // The `$` matters: no line of the file may follow this sentence.
      expect(message).toMatch(/Read the file first, then try again\.$/);
    }
  }
});

test('a quote with wrong blanks is answered with the lines as they stand', async () => {
  write('a.txt', 'start\n\tif (a) {\n\t\tb();\n\t}\n');
  // The quote is indented with spaces, the file with tabs. The answer has to give the lines with
  // their tabs, so that they can be copied as they are.
  const { message } = await attempt(() => edit('  if (a) {\n    b();\n', 'x'));
  expect(message).toMatch(/From line 2 on .*:\n\tif \(a\) \{\n\t\tb\(\);$/);
});

test('an approved diff is not applied to another text', async () => {
  // Without the read cache the check for a prior read passes at once, so the refusal has to come
  // from comparing with the text that was shown.
  config.fileReadCacheDisabled = true;
  write('a.txt', 'one\ntwo\n');
  for (const call of [
    new EditTool(config).build({ file_path: 'a.txt', old_string: 'one', new_string: '1' }),
    new WriteFileTool(config).build({ file_path: 'a.txt', content: '1\n' }),
  ]) {
    const details = await call.getConfirmationDetails(signal);
    expect(details).toMatchObject({ type: 'edit', originalContent: read('a.txt') });
    // Each of the two calls meets a line added after its diff. Both lines are there at the end,
    // and the 'one' that both wanted to change is too.
    writeFileSync(at('a.txt'), `${read('a.txt')}mine\n`);
    const { message } = await attempt(() => call.execute(signal));
    expect(message).toContain('changed since its diff was approved');
  }
  expect(read('a.txt')).toBe('one\ntwo\nmine\nmine\n');
});

test('several changes of one file are approved together and then made one after the other', async () => {
  write('a.txt', 'one\ntwo\nthree\n');
  const tool = new EditTool(config);
  const [first, second, third] = ['one', 'two', 'three'].map(old_string =>
    tool.build({ file_path: 'a.txt', old_string, new_string: old_string.toUpperCase() }),
  );
  const whole = new WriteFileTool(config).build({ file_path: 'a.txt', content: 'zero\ntwo\n' });
  if (!first || !second || !third) throw new Error('Three calls are needed.');
  // All four are asked about before any of them runs, so each remembers the same text,
  // 'one\ntwo\nthree\n'.
  for (const call of [first, second, third, whole]) await call.getConfirmationDetails(signal);
  await run(first);
  // The file no longer has the text that was shown for this call, but the first call was recorded
  // as the session's own change and accounts for the difference.
  await run(second);
  expect(read('a.txt')).toBe('ONE\nTWO\nthree\n');
  // The whole text would take back what was approved besides it.
  expect((await attempt(() => run(whole))).message).toContain('changed since its diff');
  // This line comes from outside the recorded changes, so even an edit of a part is refused now.
  write('a.txt', `${read('a.txt')}mine\n`);
  expect((await attempt(() => run(third))).message).toContain('changed since its diff');
});

test('"always" lets all further edits through', async () => {
  write('a.txt', 'one');
  const call = new EditTool(config).build({ file_path: 'a.txt', old_string: 'o', new_string: '0' });
  expect(await call.getDefaultPermission()).toBe('ask');
  const details = await call.getConfirmationDetails(signal);
  // Comes before ProceedAlways, to show that a single approval leaves the mode as it is.
  await details.onConfirm(ToolConfirmationOutcome.ProceedOnce);
  expect(config.getApprovalMode()).toBe('default');
  await details.onConfirm(ToolConfirmationOutcome.ProceedAlways);
  expect(config.getApprovalMode()).toBe('auto-edit');
});

test.each([
  ['LF', 'one\ntwo\n', 'one\nmine\n'],
  ['CR LF', 'one\r\ntwo\r\n', 'one\r\nmine\r\n'],
  ['both kinds of line ends', 'one\r\ntwo\n', 'one\r\nmine\n'],
])('what the user makes of a proposal is written exactly: %s', async (_name, before, after) => {
  const change = { file_path: 'a.txt', old_string: 'two', new_string: '2' };
  expect(await writeMine(new EditTool(config), change)).toBe(after);
  // The proposal is an empty text, but the user's version is made from the current one, so both
  // tools must arrive at the same file.
  expect(await writeMine(new WriteFileTool(config), { file_path: 'a.txt', content: '' })).toBe(
    after,
  );

  async function writeMine<Params extends object>(
    tool: ModifiableDeclarativeTool<Params>,
    args: Params,
  ): Promise<string> {
    write('a.txt', before);
    const context = tool.getModifyContext(signal);
    const current = await context.getCurrentContent(args);
    const mine = current.replace('two', 'mine');
    const updated = context.createUpdatedParams(current, mine, args);
    // The new parameters are calculated like any others, and must lead to exactly the text the
    // user left, line ends included.
    expect(await context.getProposedContent(updated)).toBe(mine);
    // Copies the parameters into a plain object, so the call can't depend on having the very
    // object that createUpdatedParams returned.
    await run(tool.build(Object.fromEntries(Object.entries(updated))));
    return read('a.txt');
  }
});

test('what the user makes of one proposal outlasts the other calls for the same file', async () => {
  write('a.txt', 'one\n}\ntwo\n}\nthree\n');
  const tool = new EditTool(config);
  const context = tool.getModifyContext(signal);
  const args = { file_path: 'a.txt', old_string: 'three', new_string: '3' };
  const current = await context.getCurrentContent(args);
  // The changed brace occurs twice in the file, so a pair that held nothing but this line would
  // not say which one is meant.
  const mine = current.replace('two\n}\nthree', 'two\n} // mine\n3');
  const updated = context.createUpdatedParams(current, mine, args);
  await edit('one', '1');
  await run(tool.build({ ...updated }));
  expect(read('a.txt')).toBe('1\n}\ntwo\n} // mine\n3\n');
});

test('writing keeps the form of the old file, and does nothing for the same text', async () => {
  write('a.txt', UTF16);
  const tool = new WriteFileTool(config);
  const { mtimeMs } = statSync(at('a.txt'));
  // Given with LF and without a mark, this is still the text of the file, which has CR LF and a
  // mark.
  const same = tool.build({ file_path: 'a.txt', content: 'one\ntwo\n' });
  expect((await run(same)).llmContent).toContain('Nothing was written');
  // The same time of change shows that the file was not even rewritten with equal bytes.
  expect(statSync(at('a.txt')).mtimeMs).toBe(mtimeMs);
  const result = await run(tool.build({ file_path: 'a.txt', content: 'new\nlines' }));
  expect(result.llmContent).toBe('Overwrote a.txt (2 lines).');
  expect(result.returnDisplay).toMatchObject({ diffStat: { linesAdded: 2, linesRemoved: 2 } });
  // The mark and CR LF come back, but the last line gets no line end, as the new text has none.
  expect(readFileSync(at('a.txt'))).toEqual(Buffer.from('\ufeffnew\r\nlines', 'utf16le'));
});

test('a line that stands for left out text is never written in its place', async () => {
  const old = 'one();\ntwo();\nthree();\n';
  write('a.txt', old);
  const tool = new WriteFileTool(config);
  const overwrite = (content: string) => run(tool.build({ file_path: 'a.txt', content }));
  for (const mark of [
    '// ... rest unchanged',
    '/* The rest stays the same. */',
    '  # … existing',
  ]) {
    // None of the three old lines is in the new text while a mark claims they stay, so all three
    // are counted as lost.
    await expect(overwrite(`zero();\n${mark}\n`)).rejects.toThrow(/3 lines would be lost/);
  }
  await expect(edit('two();', '// ... existing code ...')).rejects.toThrow('1 line would be lost');
  expect(read('a.txt')).toBe(old);
  // A file about such lines can be written, and prose is none.
  const text = `${old}// ... rest unchanged\n`;
  expect((await overwrite(text)).llmContent).toBe('Overwrote a.txt (4 lines, 3 before).');
  // The mark is part of the file by now, so writing it once more is allowed although the code
  // lines go.
  await overwrite('The rest is the same.\n// ... rest unchanged\n');
});

test('the mask of a key is never written in its place', async () => {
  const key = 'a-key-in-a-file-0123';
  rememberUsedKeys(key);
  write('a.txt', `key: ${key}\nport: 80\n`);
  const tool = new WriteFileTool(config);
  const overwrite = (content: string) => run(tool.build({ file_path: 'a.txt', content }));
  // The mask would take the place of the key that stands in the file.
  await expect(overwrite('key: [redacted]\nport: 81\n')).rejects.toThrow('holds a key of the user');
  await expect(edit('[redacted]\nport: 80', '[redacted]\nport: 81')).rejects.toThrow(
    'Leave that place out',
  );
  // An edit that does not touch the line of the key goes through and leaves the key as it was.
  await edit('port: 80', 'port: 81');
  expect(read('a.txt')).toBe(`key: ${key}\nport: 81\n`);
  // It may stand in texts, and a key may be taken out.
  await overwrite(`key: ${key}\nlog: [redacted]\n`);
  await overwrite('log: [redacted]\n');
  expect(read('a.txt')).toBe('log: [redacted]\n');
});

test('paths count from the folder of the session, not of the process', async () => {
  const call = new WriteFileTool(config).build({ file_path: 'sub/a.txt', content: 'x' });
  expect(call.toolLocations()).toEqual([{ path: at('sub/a.txt') }]);
  // Built with join, because the separator depends on the platform.
  expect(call.getDescription()).toBe(`Writing to ${join('sub', 'a.txt')}`);
  await run(call);
  expect(read('sub/a.txt')).toBe('x');
});

test('both tools can be undone, also when a subagent called them', async () => {
  const { deriveAgentConfig } = await import('../../config/derivedConfig.ts');
  const subagent = deriveAgentConfig(config, at('.')).config;
  write('a.txt', 'zero');
  // The snapshot is made through the subagent and rewound through the main Config, with one change
  // by each in between. This works only if both use the same history.
  await subagent.getFileHistoryService()?.makeSnapshot('p1');
  const agentTool = new WriteFileTool(subagent);
  await run(agentTool.build({ file_path: 'b.txt', content: 'x' }));
  await edit('zero', 'one');
  await config.getFileHistoryService()?.rewind('p1');
  expect(read('a.txt')).toBe('zero');
  // The file did not exist at the snapshot, so going back means removing it.
  expect(() => read('b.txt')).toThrow('ENOENT');
});

function edit(oldString: string, newString: string, more = {}): Promise<ToolResult> {
  // `more` is spread last, so it can replace the defaults as well as add replace_all.
  const args = { file_path: 'a.txt', old_string: oldString, new_string: newString, ...more };
  return run(new EditTool(config).build(args));
}

async function run(call: ToolInvocation): Promise<ToolResult> {
  const result = await call.execute(signal);
  if (!result.error) return result;
  throw new StructuredToolError(result.error.message, result.error.type ?? 'execution_failed');
}

async function attempt(
  work: () => Promise<ToolResult>,
): Promise<{ message: string; type: string }> {
  // After a success this is undefined. Object() turns that into an empty object, so message and
  // type become '' and the test fails on its expectation, not on reading a property.
  const failure = await work().then(
    ({ error }) => error,
    (error: unknown) => error,
  );
  const { message = '', type = '' } = Object(failure);
  return { message, type };
}

/** Writes a file that the model has read. */
function write(name: string, content: string | Buffer): void {
  writeFileSync(at(name), content);
  see(name);
}

function see(name: string, full = true): void {
  // With bigint the times and the inode number come without rounding.
  const status = statSync(at(name), { bigint: true });
  // Drops the older record first, so that a call with `full` false starts from a file of which
  // nothing is known.
  config.getFileReadCache().invalidate(status);
  config.getFileReadCache().recordRead(at(name), status, { full, cacheable: full });
}

function read(name: string): string {
  return readFileSync(at(name), 'utf8');
}

function at(name: string): string {
  return join(folder, 'work', name);
}

test('a folder that is made elsewhere is named', async () => {
  const place = join(folder, 'workspace');
  const file = join(place, 'src', 'a.txt');
  const call = new WriteFileTool(config).build({ file_path: file, content: 'x' });
  // Neither `workspace` nor `src` exists. The answer names the upper one, where the new folders
  // begin.
  expect((await run(call)).llmContent).toContain(`The folder ${place} was made for this`);
});

test.skipIf(process.platform === 'win32')(
  'a link to a file that is yet to come stays one, and its folders are made',
  async () => {
    // The link points to nothing yet, and its target counts from the link's own folder. Writing
    // has to follow it, and must not put a regular file in its place.
    symlinkSync('later/deep/b.txt', at('a.txt'));
    await run(new WriteFileTool(config).build({ file_path: 'a.txt', content: 'x' }));
    expect(readlinkSync(at('a.txt'))).toBe('later/deep/b.txt');
    expect(read('later/deep/b.txt')).toBe('x');
  },
);

test.skipIf(process.platform !== 'linux')(
  'a folder that can not be made ends the call',
  async () => {
    // /proc belongs to the Linux kernel and takes no new folders, so making the parent fails there
    // whatever rights the user has.
    const call = new WriteFileTool(config).build({ file_path: '/proc/none/a.txt', content: 'x' });
    await expect(run(call)).rejects.toThrow('ENOENT');
  },
);

test('for a path that is longer than the system allows, no folder is made', async () => {
  // About 5,000 characters, while Linux allows 4,096 for a path. Each single name is short, so
  // making the folders one by one would get far before it failed.
  const file = `new/${'aaaa/'.repeat(1_000)}b`;
  const call = new WriteFileTool(config).build({ file_path: file, content: 'x' });
  await expect(call.execute(new AbortController().signal)).rejects.toThrow('ENAMETOOLONG');
  expect(existsSync(at('new'))).toBe(false);
});
