/** Documentation and package registries that many projects need. Only their owners can publish a page there. */
const HOSTS: ReadonlySet<string> = new Set([
  'developer.mozilla.org',
  'nodejs.org',
  'typescriptlang.org',
  'react.dev',
  'vuejs.org',
  'angular.dev',
  'svelte.dev',
  'vite.dev',
  'vitest.dev',
  'expressjs.com',
  'jestjs.io',
  'docs.python.org',
  'packaging.python.org',
  'docs.djangoproject.com',
  'flask.palletsprojects.com',
  'fastapi.tiangolo.com',
  'numpy.org',
  'pandas.pydata.org',
  'pytorch.org',
  'doc.rust-lang.org',
  'rust-lang.org',
  'go.dev',
  'docs.oracle.com',
  'kotlinlang.org',
  'docs.spring.io',
  'ruby-doc.org',
  'guides.rubyonrails.org',
  'php.net',
  'laravel.com',
  'elixir-lang.org',
  'en.cppreference.com',
  'cmake.org',
  'gcc.gnu.org',
  'llvm.org',
  'swift.org',
  'postgresql.org',
  'sqlite.org',
  'redis.io',
  'docs.docker.com',
  'kubernetes.io',
  'git-scm.com',
  'w3.org',
  'ietf.org',
  'rfc-editor.org',
  'unicode.org',
  'json-schema.org',
  'semver.org',
]);

const PATHS: Readonly<Record<string, readonly string[]>> = {
  // The author of each package has pages there, so only known packages count.
  'docs.rs': [
    '/anyhow',
    '/axum',
    '/clap',
    '/rand',
    '/regex',
    '/reqwest',
    '/serde',
    '/serde_json',
    '/thiserror',
    '/tokio',
    '/tracing',
  ],
  'hexdocs.pm': ['/ecto', '/elixir', '/ex_unit', '/mix', '/phoenix', '/phoenix_live_view', '/plug'],
  'github.com': ['/nodejs/node', '/microsoft/typescript', '/python/cpython', '/rust-lang/rust'],
  'npmjs.com': ['/package'],
  'pypi.org': ['/project'],
  'crates.io': ['/crates'],
};

export function isPreapprovedHost(hostname: string, pathname: string): boolean {
  const host = hostname.toLowerCase().replace(/^www\./, '');
  if (HOSTS.has(host)) return true;
  const path = pathname.toLowerCase();
  // Without `hasOwn`, a host called `constructor` would find the member that each plain object
  // inherits.
  const prefixes = Object.hasOwn(PATHS, host) ? PATHS[host] : undefined;
  // The added slash makes a prefix end at a whole path segment: `/nodejs/node` covers
  // `/nodejs/node/issues` but not `/nodejs/node-evil`.
  return prefixes?.some(prefix => path === prefix || path.startsWith(`${prefix}/`)) ?? false;
}
