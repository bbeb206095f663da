// Finds what was built and is used by no program. It follows each declaration of a file to those that
// it names, from the entry points on. The formatter puts every declaration at the start of a line, so
// lines and words are all it has to read.
import { findTarget, withoutExtension } from './importLines.ts';
import type { Source } from './projectSources.ts';

export interface Unreached {
  file: string;
  /** The exports that are meant; none when it is the whole file. */
  names: string[];
}

/** @param folders the folder of each package by its name */
export function findUnreached(
  sources: readonly Source[],
  entries: readonly string[],
  folders: ReadonlyMap<string, string>,
): Unreached[] {
  const modules = sources.map(source => readModule(source, folders));
  const reach = new Reach(modules, folders);
  reach.startFrom(entries.map(withoutExtension));
  return modules.flatMap(module => {
    const { file, declarations } = module;
    if (!reach.needs(module)) return [{ file, names: [] }];
    const idle = [...declarations].filter(
      // Types go with what they describe.
      ([name, { isExported, isType }]) => isExported && !isType && !reach.uses(module, name),
    );
    return idle.length > 0 ? [{ file, names: idle.map(([name]) => name) }] : [];
  });
}

interface Module {
  file: string;
  path: string;
  code: string;
  declarations: Map<string, Declaration>;
  /** What runs as soon as the file is loaded. */
  body: string;
  /** Where the names come from that it imports or passes on; `*` stands for all of a file. */
  origins: Map<string, { path: string; name: string }>;
  /** Those of them that it passes on. */
  passedOn: string[];
  /** The files that are loaded together with it. */
  loads: string[];
}

interface Declaration {
  isExported: boolean;
  isType: boolean;
  code: string;
}

/** What the programs use. */
class Reach {
  private readonly modules: ReadonlyMap<string, Module>;
  private readonly folders: ReadonlyMap<string, string>;
  private readonly loaded = new Set<Module>();
  private readonly used = new Map<Module, Set<string>>();
  private readonly unread: Array<{ module: Module; code: string }> = [];

  constructor(modules: readonly Module[], folders: ReadonlyMap<string, string>) {
    this.folders = folders;
    this.modules = new Map(modules.map(module => [module.path, module]));
  }

  uses(module: Module, name: string): boolean {
    return this.used.get(module)?.has(name) ?? false;
  }

  /** Whether a program uses a name of the file, or loads it for what it does. */
  needs(module: Module): boolean {
    return this.used.has(module) || (this.loaded.has(module) && module.body !== '');
  }

  startFrom(entries: readonly string[]): void {
    for (const entry of entries) this.useFile(entry, () => true);
    // The list grows meanwhile.
    for (const { module, code } of this.unread) this.read(module, code);
  }

  private read(module: Module, code: string): void {
    for (const [word] of code.matchAll(FREE_WORD)) this.use(module, word);
    for (const [, specifier = ''] of code.matchAll(DYNAMIC_IMPORT)) {
      const path = findTarget(module.path, specifier, this.folders);
      if (path) this.useFile(path, name => module.code.includes(name));
    }
  }

  private use(module: Module, name: string): void {
    const declaration = module.declarations.get(name);
    const origin = module.origins.get(name);
    if ((!declaration && !origin) || this.uses(module, name)) return;
    this.used.set(module, (this.used.get(module) ?? new Set()).add(name));
    if (declaration) this.unread.push({ module, code: declaration.code });
    if (origin?.name === '*') this.useFile(origin.path, word => module.code.includes(word));
    else if (origin) this.useOf(origin.path, origin.name);
  }

  private useOf(path: string, name: string): void {
    const module = this.modules.get(path);
    if (module) this.use(module, name);
  }

  /** Loads a file, and uses those of its names that are meant; all of them if that can't be seen. */
  private useFile(path: string, isMeant: (name: string) => boolean): void {
    const module = this.modules.get(path);
    if (!module) return;
    this.load(path);
    const names = [...module.declarations.keys(), ...module.passedOn];
    const meant = names.filter(isMeant);
    for (const name of meant.length > 0 ? meant : names) this.use(module, name);
  }

  private load(path: string): void {
    const paths = [path];
    for (const each of paths) {
      const module = this.modules.get(each);
      if (!module || this.loaded.has(module)) continue;
      this.loaded.add(module);
      this.unread.push({ module, code: module.body });
      paths.push(...module.loads);
    }
  }
}

function readModule({ file, text }: Source, folders: ReadonlyMap<string, string>): Module {
  const path = withoutExtension(file);
  const code = text.replaceAll(WHOLE_LINE_COMMENTS, '');
  const module: Module = {
    file,
    path,
    code,
    declarations: new Map(),
    body: '',
    origins: new Map(),
    passedOn: [],
    loads: [],
  };
  const { declarations, origins, passedOn, loads } = module;
  for (const statement of code.split(/^(?=[^\s)\]}])/m)) {
    const { names = '', specifier } = IMPORT.exec(statement)?.groups ?? {};
    const { exported, type, name } = DECLARATION.exec(statement)?.groups ?? {};
    if (specifier) {
      const target = findTarget(path, specifier, folders);
      if (!target) continue;
      if (!names.startsWith('type ')) loads.push(target);
      const pairs = readNames(names);
      for (const [own, theirs] of pairs) origins.set(own, { path: target, name: theirs });
      if (statement.startsWith('export')) passedOn.push(...pairs.map(([own]) => own));
    } else if (name) {
      declarations.set(name, {
        isExported: exported !== undefined,
        isType: type !== undefined,
        // A function may be declared in several forms.
        code: (declarations.get(name)?.code ?? '') + statement,
      });
    } else {
      module.body += statement.trim();
    }
  }
  return module;
}

const WHOLE_LINE_COMMENTS = /^[ \t]*(?:\/\/.*|\/\*[\s\S]*?\*\/[ \t]*)$/gm;

const IMPORT = /^(?:import|export)\s+(?:(?<names>[\w$\s,{}*]+?)\s+from\s+)?'(?<specifier>[^']+)'/;

const DYNAMIC_IMPORT = /\bimport\(\s*'([^']+)'/g;

const DECLARATION =
  /^(?<exported>export )?(?:async )?(?:abstract )?(?:function\*?|class|const|let|(?<type>type|interface))\s+(?<name>[\w$]+)/;

/** A name by itself, and none of a member, as in `object.name`. */
const FREE_WORD = /(?<![\w$]|[^.]\.)[A-Za-z_$][\w$]*/g;

/** Of `A, { b, type C as D }` or `* as e`: the names in this file, and those in the other one. */
function readNames(names: string): Array<[own: string, theirs: string]> {
  const whole = /^(?:type )?\*(?: as ([\w$]+))?/.exec(names);
  if (whole) return [[whole[1] ?? '*', '*']];
  const [, main] = /^(?:type )?([\w$]+)(?:,|$)/.exec(names) ?? [];
  const listed = /\{([^}]*)\}/.exec(names)?.[1]?.split(',') ?? [];
  const pairs = listed.flatMap((each): Array<[string, string]> => {
    const [, name, alias] = /^\s*(?:type )?([\w$]+)(?: as ([\w$]+))?/.exec(each) ?? [];
    return name ? [[alias ?? name, name]] : [];
  });
  return main ? [[main, 'default'], ...pairs] : pairs;
}
