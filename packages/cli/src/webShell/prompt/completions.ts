import { readText } from '@tarn-code/core/utils/json/members';

export interface Completion {
  /** What is put into the text. */
  value: string;
  description?: string | undefined;
}

/** The word at the cursor that can be completed: a command at the beginning, or a file behind an `@`. */
export interface OpenWord {
  kind: 'command' | 'file';
  start: number;
  text: string;
}

export function findOpenWord(text: string, cursor: number): OpenWord | undefined {
  const before = text.slice(0, cursor);
  const command = /^\/(\S*)$/.exec(before);
  if (command) return { kind: 'command', start: 0, text: command[1] ?? '' };
  const file = /(?:^|\s)@([^\s@]*)$/.exec(before);
  return file
    ? { kind: 'file', start: cursor - (file[1] ?? '').length - 1, text: file[1] ?? '' }
    : undefined;
}

/** Those that begin with the word first, then those that contain it. */
export function findCommands(commands: readonly unknown[], word: string): Completion[] {
  const wanted = word.toLowerCase();
  const named = commands.flatMap(command => {
    const name = readText(command, 'name');
    return name ? [{ name, description: readText(command, 'description') }] : [];
  });
  const starting = named.filter(({ name }) => name.toLowerCase().startsWith(wanted));
  const others = named.filter(
    command => !starting.includes(command) && command.name.toLowerCase().includes(wanted),
  );
  return [...starting, ...others].map(({ name, description }) => ({
    value: `/${name}`,
    description,
  }));
}
