/** Which pages stand in a folder, in the order in which they are listed. */
const TABLE = 'navigation.json';

/**
 * @typedef {string | { type: 'separator', title: string } | { display: 'hidden' }} NavigationEntry
 *   The title of a page, a heading, or a page that is there but not listed.
 */

/**
 * One page that leads to all others. Tables name pages that may not be written yet: these are left out.
 * What no table names follows at the end of its folder.
 *
 * @param {Map<string, string>} files all texts by their path in the folder of the help pages
 */
export function makeHelpIndex(files) {
  return `# Help pages\n\n${listFolder('', files).join('\n').trim()}\n`;
}

/**
 * @param {string} folder with a slash at its end, or empty
 * @param {Map<string, string>} files
 * @returns {string[]}
 */
function listFolder(folder, files) {
  /** @type {Record<string, NavigationEntry>} */
  const table = JSON.parse(files.get(folder + TABLE) ?? '{}');
  const names = new Set([...Object.keys(table), ...findNames(folder, files)]);
  /** @type {string[]} */
  const lines = [];
  let heading = '';
  for (const name of names) {
    const entry = table[name];
    if (typeof entry === 'object') {
      if ('type' in entry) heading = entry.title;
      continue;
    }
    const found = describe(folder + name, entry, files);
    if (found.length === 0) continue;
    if (heading) lines.push('', `## ${heading}`, '');
    heading = '';
    lines.push(...found);
  }
  return lines;
}

/**
 * @param {string} path
 * @param {string | undefined} title
 * @param {Map<string, string>} files
 */
function describe(path, title, files) {
  const text = files.get(`${path}.md`);
  if (text !== undefined) return [`- [${title ?? readTitle(text)}](${path}.md)`];
  const inner = listFolder(`${path}/`, files).filter(line => line.trimStart().startsWith('- '));
  return inner.length > 0 ? [`- ${title ?? path}`, ...inner.map(line => `  ${line}`)] : [];
}

/** @param {string} text */
function readTitle(text) {
  return /^# (.+)$/m.exec(text)?.[1] ?? '';
}

/**
 * Pages and folders that stand right in a folder.
 *
 * @param {string} folder
 * @param {Map<string, string>} files
 */
function findNames(folder, files) {
  return [...files.keys()]
    .filter(path => path.startsWith(folder) && path.endsWith('.md'))
    .map(path => path.slice(folder.length).replace(/(?:\/.*|\.md)$/, ''))
    .sort();
}
