/*
 * Tells whether a path is ruled out by the ignore files of one root, whose rules are merged into a
 * single list and kept until a stamp changes. Each call of `look` checks the stamps once and gives
 * a function bound to that list, so a caller with many paths should reuse it, but take a new one
 * to notice later edits.
 */
import path from 'node:path';
import { normalizeTarnCustomIgnoreFileNames, TARN_IGNORE_FILE_NAME } from './ignoreFileNames.ts';
import type { IgnoreRuleList } from './ignoreRuleList.ts';
import {
  createRules,
  type IsIgnored,
  isRuledOut,
  readRuleFile,
  readStamp,
  toRulePath,
} from './ignoreRules.ts';

/** The rules of `.tarnignore`, and of the files the user named beside it, in one folder. */
export class TarnIgnoreParser {
  private readonly root: string;
  private readonly files: readonly string[];
  private loaded: { stamp: string; rules: IgnoreRuleList } | undefined;

  constructor(root: string, customFileNames?: readonly string[]) {
    this.root = path.resolve(root);
    const names = [TARN_IGNORE_FILE_NAME, ...normalizeTarnCustomIgnoreFileNames(customFileNames)];
    this.files = names.map(name => path.join(this.root, name));
  }

  isIgnored(file: string): boolean {
    return this.look()(file);
  }

  look(): IsIgnored {
    const rules = this.load();
    return file => {
      const rulePath = toRulePath(this.root, file);
      return rulePath !== undefined && isRuledOut(rules, rulePath);
    };
  }

  clear(): void {
    this.loaded = undefined;
  }

  private load(): IgnoreRuleList {
    const stamp = this.files.map(readStamp).join('|');
    if (this.loaded?.stamp !== stamp) {
      const texts = this.files.map(readRuleFile);
      // Each text builds on the rules before it, so the order of `files` matters: `.tarnignore`
      // first, then the custom names.
      const rules = texts.reduce((base, text) => createRules(text, base), createRules(''));
      this.loaded = { stamp, rules };
    }
    return this.loaded.rules;
  }
}
