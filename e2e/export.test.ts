/*
 * Records a session against a model with prepared answers, exports it with /export and checks what
 * lands in the project folder. The work function makes a session with markup, a read of a missing
 * file and a diagram, and gives its id; the tests resume it by that id in a fresh process, apart
 * from the last one, which types in a terminal. The read function finds an export by its ending.
 * Since the page builds its content by script, openPage runs that script on a small document of
 * its own and gives the result as text.
 */
import { spawnSync } from 'node:child_process';
import { appendFileSync, readdirSync, statSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { runInNewContext } from 'node:vm';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';
import { expect, test } from 'vitest';
import { runTarn } from './support/runTarn.ts';
import { home, server as model, openTarn, useModelAndHome } from './support/scenario.ts';

useModelAndHome({ git: false });

const run = (...args: string[]) => runTarn(['-y', ...args], { home, env: model.env });

/** Gives the id of a session with some of everything. */
async function work(): Promise<string> {
  const file_path = join(home.project, 'a.ts');
  // Three answers, taken in turn. The text of the first has what could break a page or its making:
  // a closing script tag, and $&, which a replacement string would turn into the matched text.
  model.addSteps(
    {
      thoughts: 'A file is needed',
      text: 'I write it to /home/ann/x, see https://a.org/?key=secret. </script><b>$& 95 % done',
      toolCalls: [{ name: 'write_file', arguments: { file_path, content: 'const a = 1;\n' } }],
    },
    { toolCalls: [{ name: 'read_file', arguments: { file_path: '/missing' } }] },
    { text: '```mermaid\nflowchart LR\nA-->B\n```' },
  );
  const { stdout } = await run(
    '-p',
    'Write <img src=x onerror=alert(1)>',
    '--output-format',
    'json',
  );
  return JSON.parse(stdout)[0].session_id;
}

/**
 * The dot counts, so json does not find the jsonl file.
 */
const read = (ending: string) => {
  const name = readdirSync(home.project).find(it => it.endsWith(`.${ending}`)) ?? 'missing';
  return home.read(name);
};

test('a session is exported as one safe page, and as the same data in other formats', async () => {
  const id = await work();
  for (const format of ['', 'json', 'jsonl', 'md']) {
    const { code, stdout, stderr } = await run('--resume', id, '-p', `/export ${format}`);
    expect({ code, stderr: stderr.replace(/^Warning.*\n/, '') }).toEqual({ code: 0, stderr: '' });
    expect(stdout).toContain('tarn-session-');
  }
  const page = read('html');
  // The match ends at the first closing script tag. Were the one in the text of the session
  // written unchanged, the data would be cut there and JSON.parse would throw.
  const [, data = ''] = /id="tarn-transcript">(.*?)<\/script>/s.exec(page) ?? [];
  const { blocks } = JSON.parse(data);
  // The page may hold fewer blocks than the JSON file, so the comparison goes as far as the page
  // does.
  expect(blocks).toEqual(JSON.parse(read('json')).blocks.slice(0, blocks.length));
  for (const text of [page, read('json'), read('jsonl'), read('md')]) {
    expect(text).not.toMatch(/\/home\/ann|key=secret|"rawInput"/);
    expect(text).toContain('95 % done');
  }
  const file = join(home.project, readdirSync(home.project).find(it => it.endsWith('html')) ?? '');
  // The mask drops the bits for the kind of file; what is left lets the owner alone read and
  // write.
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(page.length - data.length).toBeLessThan(500_000);

  const shown = openPage(page, data);
  expect(shown).toContain('<div class="text">Write <img src=x onerror=alert(1)></div>');
  expect(shown).toContain('I write it to [home]/x, see ');
  expect(shown).toContain('</script><b>$& 95 % done');
  expect(shown).toContain('<span class="added">+const a = 1;</span>');
  expect(shown).toMatch(/<pre class="diagram">[^<]*│ +A +│/);
});

/** Runs the script of the page where nothing exists but what it may use. Texts stay as they are. */
function openPage(page: string, data: string): string {
  // Has append but no innerHTML, so markup from the session reaches the result as the text it is.
  // Nested elements turn into text through join, which calls their toString.
  class PageElement {
    readonly children: Array<PageElement | string> = [];
    private readonly tag: string;
    private attributes = '';
    constructor(tag: string) {
      this.tag = tag;
    }
    setAttribute(name: string, value: string): void {
      this.attributes += ` ${name}="${value}"`;
    }
    append(child: PageElement | string): void {
      this.children.push(child);
    }
    replaceChildren(): void {}
    toString(): string {
      return `<${this.tag}${this.attributes}>${this.children.join('')}</${this.tag}>`;
    }
  }
  const main = new PageElement('main');
  const document = {
    getElementById: (id: string) => (id === 'page' ? main : { textContent: data }),
    createElement: (tag: string) => new PageElement(tag),
  };
  // Greedy, so it runs to the last closing tag of the page. Without a match the script is empty,
  // main stays empty and the checks of the test fail.
  const [, script = ''] = /<script nonce="[\w-]{22}">(.*)<\/script>/s.exec(page) ?? [];
  // Runs at once what the page would put off, so that main is complete when runInNewContext
  // returns.
  const setTimeout = (run: () => void) => run();
  runInNewContext(script, { document, location: { hash: '' }, setTimeout, Intl });
  return String(main);
}

test('an export stays inside of the working folder', async () => {
  const id = await work();
  const elsewhere = join(home.home, 'elsewhere');
  home.write(join(elsewhere, 'x'), '');
  symlinkSync(elsewhere, join(home.project, 'link'));
  // Up and out, out through a link, and a folder behind the link that does not exist yet.
  for (const folder of ['../out', 'link', 'link/deeper']) {
    const { code, stderr } = await run('--resume', id, '-p', `/export json ${folder}`);
    expect({ folder, code }).toEqual({ folder, code: 1 });
    expect(stderr).toContain('inside of the working folder');
  }
  expect(readdirSync(elsewhere)).toEqual(['x']);
  expect((await run('--resume', id, '-p', '/export json a/b')).code).toBe(0);
  expect(readdirSync(join(home.project, 'a/b'))).toHaveLength(1);
});

test.skipIf(process.platform === 'win32')(
  'a full disk gets a sentence and no half file',
  async () => {
    const id = await work();
    const before = readdirSync(home.project);
    // The page alone is longer than files may become here.
    const limited = ['-c', 'ulimit -f 100; exec "$@"', 'sh', process.execPath, tarnProgram];
    // In the limited call the word sh becomes $0, so that "$@" starts with the path of Node.js.
    // Through exec the program takes the place of the shell and keeps its limit.
    const { status, stderr } = spawnSync('sh', [...limited, '--resume', id, '-p', '/export'], {
      cwd: home.project,
      env: { ...home.env, ...model.env },
      encoding: 'utf8',
    });
    expect({ status, lines: stderr.trim().split('\n') }).toEqual({
      status: 1,
      lines: [expect.stringContaining('The export failed')],
    });
    expect(readdirSync(home.project)).toEqual(before);
  },
);

test('an export tells that the end of the conversation could not be saved', async () => {
  model.addSteps({ text: 'First.' }, { text: 'Second.' });
  const terminal = await openTarn();
  await terminal.type('one\n');
  await terminal.waitForText('First.');
  const folder = join(home.tarnHome, 'projects');
  const transcript = readdirSync(folder, { recursive: true, encoding: 'utf8' }).find(it =>
    /chats.*\.jsonl$/.test(it),
  );
  // After this line from elsewhere the second turn is not saved, and the program has to say so.
  appendFileSync(join(folder, transcript ?? ''), '{}\n');
  await terminal.type('two\n');
  await terminal.waitForText('To continue this session');
  // Ctrl+U comes first and clears what may stand in the prompt.
  await terminal.type('\x15/export md\n');
  await terminal.waitForText(/was exported to .*\n.*rest of this conversation is not saved/);
  expect(read('md')).toContain('> one');
});
