/*
 * Runs the write and reload methods of LoadedSettings against real files and compares the merged
 * view in memory with the text on disk. A test fills the user or workspace file, loads it, changes
 * something and reads the file again. Each load() builds its own instance, so two of them stand
 * for two sessions that share one file. Text put into a file after load() stays unknown to memory
 * until a reload.
 */
import {
  existsSync,
  lstatSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { describe, expect, test } from 'vitest';
import { parseJsoncObject } from '../../utils/jsoncEditor.ts';
import { loadSettings } from './settingsLoader.ts';
import { createMinimalSettings } from './testSettings.ts';

const files = useTestHome();
/**
 * Trust is given outright, so the workspace file counts without a stored decision about the
 * folder.
 */
const load = () => loadSettings(files.project, { workspaceTrusted: true });
const onDisk = (path = files.userFile) => parseJsoncObject(files.read(path));

describe('setValue', () => {
  // The string 'x' can't hold a name, so it gives way to an object. The value is shortened before
  // it is stored: '$runtime|openai|a|b' loses its first two parts and becomes 'a|b'.
  test('memory and file agree where a plain value stands in the way', () => {
    files.write(files.userFile, '{ "$version": 4, "model": "x" }');
    const settings = load();
    settings.setValue('User', 'model.name', '$runtime|openai|a|b');
    expect(settings.merged.model).toEqual({ name: 'a|b' });
    expect(onDisk()).toEqual({ $version: 4, model: { name: 'a|b' } });
    expect(settings.user.originalSettings).toEqual(onDisk());
  });

  test('a write that fails leaves memory alone when asked to throw', () => {
    files.write(files.userFile, { ui: { theme: 'a' } });
    const settings = load();
    // Memory holds 'a' by now, and the broken text makes the save fail. With throwOnWriteFailure
    // the save comes before the change in memory; without it memory would change first.
    files.write(files.userFile, '{ half');
    const set = () =>
      settings.setValue('User', 'ui.theme', 'b', undefined, { throwOnWriteFailure: true });
    expect(set).toThrow('updateSettingsFilePreservingFormat returned false');
    expect(settings.merged.ui?.theme).toBe('a');
    expect(files.read(files.userFile)).toBe('{ half');
  });

  test('a file in another encoding keeps its letters, and the refusal says why', () => {
    // In latin1 the ü is the single byte 0xFC, which is never valid UTF-8. Lenient decoding and
    // writing back would lose the letter.
    const bytes = Buffer.from(
      '{ "$version": 4, "context": { "fileName": "Müller.md" } }',
      'latin1',
    );
    files.write(files.userFile, '');
    writeFileSync(files.userFile, bytes);
    expect(() => load().setValue('User', 'ui.theme', 'b')).toThrow('not written in UTF-8');
    expect(readFileSync(files.userFile)).toEqual(bytes);
  });

  test('a refused commit changes nothing', () => {
    // The check runs ahead of both the change in memory and the save, so there is nothing to undo.
    const settings = load();
    const refuse = () => {
      throw new Error('closed');
    };
    expect(() => settings.setValue('User', 'ui.theme', 'b', refuse)).toThrow('closed');
    expect(settings.merged).toEqual({});
  });

  test('replaces the servers whole, and merges everything else', () => {
    files.write(files.userFile, { mcpServers: { a: {}, b: {} }, ui: { theme: 'x' } });
    const settings = load();
    // The exact key 'mcpServers' is replaced as a whole, so server a disappears. The object for ui
    // is merged to theme 'x' plus hideTips, and undefined then takes theme out again.
    settings.setValue('User', 'mcpServers', { b: {} });
    settings.setValue('User', 'ui', { hideTips: true });
    settings.setValue('User', 'ui.theme', undefined);
    expect(onDisk()).toEqual({ mcpServers: { b: {} }, ui: { hideTips: true } });
    expect(settings.merged).toEqual(onDisk());
  });

  test('writes through a link and keeps a private file private', () => {
    const dotfiles = join(files.home, 'dotfiles.json');
    files.write(dotfiles, '{\n  // mine\n  "ui": {}\n}\n');
    files.write(files.userFile, '');
    rmSync(files.userFile);
    symlinkSync(dotfiles, files.userFile);
    const settings = load();
    settings.setValue('User', 'env.KEY', 'secret');
    expect(lstatSync(files.userFile).isSymbolicLink()).toBe(true);
    expect(files.read(dotfiles)).toContain('// mine');
    expect(statSync(dotfiles).mode & 0o777).toBe(0o600);
    // The backup holds the text from before a write, so it takes a second write to get 'secret'
    // into it. It lies beside the link, not beside dotfiles.json.
    settings.setValue('User', 'env.KEY', 'other');
    expect(statSync(`${files.userFile}.orig`).mode & 0o777).toBe(0o600);
    expect(files.read(`${files.userFile}.orig`)).toContain('secret');
  });

  test('the links of a project lead no write to a file of the user', () => {
    const own = join(files.home, 'own.json');
    files.write(own, '{ "key": 1 }');
    files.write(files.workspaceFile, '{ "ui": {} }');
    load().setValue('Workspace', 'ui.theme', 'b');
    // A backup would be committed with the project.
    expect(readdirSync(dirname(files.workspaceFile))).toEqual(['settings.json']);
    symlinkSync(own, `${files.workspaceFile}.orig`);
    load().setValue('Workspace', 'ui.theme', 'a');
    expect(files.read(own)).toBe('{ "key": 1 }');

    // One target exists, the other does not: writing through a link to a missing file would create
    // it. rmSync removes the link itself, not its target.
    for (const target of [own, join(files.home, 'new.json')]) {
      rmSync(files.workspaceFile);
      symlinkSync(target, files.workspaceFile);
      const write = () => load().setValue('Workspace', 'ui.theme', 'a');
      expect(write).toThrow('is a link to a place outside of the project');
    }
    expect(files.read(own)).toBe('{ "key": 1 }');
    expect(existsSync(join(files.home, 'new.json'))).toBe(false);
  });

  test('the first write brings an old file into the current format', () => {
    files.write(files.userFile, '{\n  "theme": "x", // dark\n  "vimMode": true // keys\n}');
    const settings = load();
    expect(settings.merged).toMatchObject({ ui: { theme: 'x' }, general: { vimMode: true } });
    expect(files.read(files.userFile)).toContain('"theme": "x", // dark');

    settings.setValue('User', 'ui.hideTips', true);
    const expected = {
      $version: 4,
      ui: { theme: 'x', hideTips: true },
      general: { vimMode: true },
    };
    expect(onDisk()).toEqual(expected);
    // A save takes its scope out of the set, so later writes ask for no conversion.
    expect(settings.migratedInMemoryScopes.size).toBe(0);
    expect(load().merged).toMatchObject({ ui: { theme: 'x', hideTips: true } });
  });
});

describe('setValues', () => {
  test('keeps what another session wrote, and drops a removed server for good', () => {
    files.write(files.userFile, { mcpServers: { a: {}, b: {} }, ui: { theme: 'old' } });
    // Both start from theme 'old'. The save of mine carries just the keys it was given, so its
    // outdated theme stays out of the file and 'new' survives.
    const mine = load();
    const theirs = load();
    theirs.setValue('User', 'ui.theme', 'new');
    mine.setValues([
      { scope: 'User', key: 'general.vimMode', value: true },
      { scope: 'User', key: 'mcpServers', value: { b: {} } },
    ]);
    expect(onDisk()).toEqual({
      mcpServers: { b: {} },
      ui: { theme: 'new' },
      general: { vimMode: true },
    });
  });

  test('after a failure the scopes before stay saved, the others are read again', () => {
    files.write(files.workspaceFile, { ui: { theme: 'workspace' } });
    const settings = load();
    const committed: string[] = [];
    // The check runs once per scope, not once per write. The three writes touch User, then
    // Workspace, so the second call comes when both User writes are on disk.
    let checks = 0;
    const failAtSecond = () => {
      checks += 1;
      if (checks === 2) throw new Error('closed');
    };
    const write = () =>
      settings.setValues(
        [
          { scope: 'User', key: 'ui.hideTips', value: true },
          { scope: 'Workspace', key: 'ui.theme', value: 'new' },
          { scope: 'User', key: 'ui.hideTips', value: false },
        ],
        scope => committed.push(scope),
        failAtSecond,
      );
    expect(write).toThrow('closed');
    expect(committed).toEqual(['User']);
    // The later of two writes to one key wins, hence false.
    expect(onDisk()).toEqual({ ui: { hideTips: false } });
    expect(settings.merged.ui).toEqual({ hideTips: false, theme: 'workspace' });
  });
});

test('an entry is changed as it stands by then, and nothing around it', () => {
  files.write(files.userFile, '{ "$version": 4, "mcpServers": { "a.b": { "url": "x" } } }');
  const [mine, other] = [load(), load()];
  // The name is one element of the path, so the dot in 'a.b' does not split it.
  const add = (name: string, server: object | undefined) => ({
    scope: 'User' as const,
    path: ['mcpServers', name],
    change: () => server,
  });
  mine.changeEntry(add('mine', { command: 'm' }));
  files.write(files.userFile, files.read(files.userFile).replace('"mine"', '// kept\n"mine"'));
  other.changeEntry(add('a.b', { tcp: 'y' }));
  other.changeEntry(add('toString', undefined));
  expect(onDisk()['mcpServers']).toEqual({ 'a.b': { tcp: 'y' }, mine: { command: 'm' } });
  expect(files.read(files.userFile)).toContain('// kept');
  // Memory takes over just the changed entry; the entry mine stays unknown here until a reload.
  expect(other.merged.mcpServers).toEqual({ 'a.b': { tcp: 'y' } });
  expect(() => mine.changeEntry(add('__proto__', {}))).toThrow("can't be named");
});

test('reloading several scopes changes all or none', () => {
  files.write(files.userFile, { ui: { theme: 'a' } });
  files.write(files.workspaceFile, { ui: { hideTips: true } });
  const settings = load();
  // The user file is fine and read first, so 'b' is already in memory when the workspace file
  // turns out broken. The snapshots bring 'a' back.
  files.write(files.userFile, { ui: { theme: 'b' } });
  files.write(files.workspaceFile, '{ "ui": ');
  expect(settings.reloadScopesFromDiskAtomically(['User', 'Workspace'])).toBe(false);
  expect(settings.merged.ui).toEqual({ theme: 'a', hideTips: true });
  files.write(files.workspaceFile, {});
  expect(settings.reloadScopesFromDiskAtomically(['User', 'Workspace'])).toBe(true);
  expect(settings.merged.ui).toEqual({ theme: 'b' });
});

test('a rule for commands keeps its variables, and one for files gets a place on the machine', () => {
  const deny = ['Bash(rm -rf $HOME*)', 'Read($HOME/keys/**)'];
  files.write(files.userFile, { permissions: { deny }, excludeTools: ['Bash(ls ${HOME})'] });
  const settings = load();
  const expected = [deny[0], `Read(/${files.home}/keys/**)`];
  expect(settings.merged.permissions?.deny).toEqual(expected);
  expect(settings.merged.excludeTools).toEqual(['Bash(ls ${HOME})']);
  settings.setValue('User', 'permissions.ask', deny);
  expect(settings.merged.permissions?.ask).toEqual(expected);
  expect(onDisk()['permissions']).toEqual({ deny, ask: deny });
});

test('an unknown scope is refused', () => {
  expect(() => createMinimalSettings().forScope('Nobody' as never)).toThrow(
    'Invalid scope: Nobody',
  );
});

test('the name of the prototype is no setting', () => {
  // Written as text, because __proto__ in an object literal would set the prototype instead of
  // making a key.
  files.write(
    files.userFile,
    '{ "__proto__": { "polluted": 1 }, "ui": { "__proto__": { "a": 1 } } }',
  );
  const settings = load();
  settings.setValue('User', '__proto__.polluted', 1);
  expect(Reflect.get({}, 'polluted')).toBeUndefined();
  expect(readFileSync(files.userFile, 'utf8')).toContain('"polluted": 1 }, "ui"');
});

// The columns are trust, the text in the new project, the result of enterWorkspace and the theme
// afterwards. Broken text gives false and the user's 'own', not the 'old' of before. Without trust
// the file is read, hence true, but left out of the merge.
test.each([
  [true, '{ "ui": { "theme": "new" } }', true, 'new'],
  [true, '{ "ui": ', false, 'own'],
  [false, '{ "ui": { "theme": "new" } }', true, 'own'],
])('another project, trusted: %s, says %s', (isTrusted, text, isRead, theme) => {
  files.write(files.userFile, { ui: { theme: 'own' } });
  files.write('.tarn/settings.json', { ui: { theme: 'old' } });
  const settings = load();
  const other = join(files.home, 'other');
  files.write(join(other, '.tarn/settings.json'), text);
  expect(settings.enterWorkspace(other, isTrusted)).toBe(isRead);
  expect(settings.merged.ui?.theme).toBe(theme);
  if (!isRead) return;
  // The workspace record now points at the new folder, so the write lands there, even without
  // trust.
  settings.setValue('Workspace', 'ui.hideTips', true);
  expect(files.read(join(other, '.tarn/settings.json'))).toContain('hideTips');
});
