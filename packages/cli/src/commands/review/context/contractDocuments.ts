/** Whether a document describes an interface on which others build: its changes are changes of a contract. */
export function isContractDocument(path: string): boolean {
  if (!/\.(?:md|mdx|markdown|mdown)$/i.test(path)) return false;
  if (NOT_OURS.test(path) || NON_CONTRACT_DIR.test(path)) return false;
  const stem = path.slice(path.lastIndexOf('/') + 1).replace(/\.[a-z]+$/i, '');
  if (NON_CONTRACT_FILE.test(stem) || NON_CONTRACT_STEM.test(stem)) return false;
  return INTERFACE_DOCS.test(path) || SDK_PACKAGE.test(path);
}

const NON_CONTRACT_GENRE = '(?:design|plan|rfc|proposal|adr|changelog|release)s?';
const NON_CONTRACT_DIR = new RegExp(`(?:^|/)${NON_CONTRACT_GENRE}/`, 'i');
const NON_CONTRACT_STEM = new RegExp(`(?:^|[-_. ])${NON_CONTRACT_GENRE}(?:$|[-_. ])`, 'i');
const NON_CONTRACT_FILE =
  /^(?:contributing|roadmap|code[-_]of[-_]conduct|licen[sc]e|authors|governance|support|tarn|agents|claude)$/i;
const NOT_OURS = /(?:^|\/)(?:vendors?|node_modules|fixtures|__fixtures__|third[-_]?party)\//i;
const INTERFACE_DOCS = /(?:^|\/)docs\/(?:developers?|apis?|references?|protocols?)\//i;
// Deeper in the tree a folder of this name holds examples or a guide.
const SDK_PACKAGE = /^(?:(?:packages|libs?)\/)?sdks?(?:-[a-z\d]+)*\//i;
