// Where each of our programs begins, by the file of the published package that it becomes.

/** What the package manager calls. It loads the program. */
export const bootstrap = { index: 'scripts/cli-entry.ts' };

export const program = { 'dist/cli': 'packages/cli/src/cli.ts' };

/** Threads and processes of their own, and a script that a skill brings along. */
export const workers = {
  'dist/fuzzyWorker': 'packages/core/src/files/search/fuzzyWorker.ts',
  'dist/fallbackGrepWorker': 'packages/core/src/tools/search/fallbackGrepWorker.ts',
  'dist/htmlWorker': 'packages/core/src/tools/web/htmlWorker.ts',
  'dist/workflowSandbox': 'packages/core/src/workflows/sandboxChild.ts',
  'dist/voiceCapture': 'packages/cli/src/voice/capture/captureProgram.ts',
  'dist/skills/bundled/loop/scripts/autonomousTick':
    'packages/core/src/scheduling/autonomousTick.ts',
};

/** Scripts of pages, for browsers. */
export const pages = {
  'dist/exportPage': 'packages/cli/src/export/renderer/exportPage.ts',
  'dist/insightPage': 'packages/cli/src/insights/page/reportScript.ts',
};

/** The page of the daemon, whose modules share what they need. `scripts/build/webShell.mjs` builds it. */
export const webShell = { main: 'packages/cli/src/webShell/main.tsx' };

/** Stands in the index itself. */
export const webShellBoot = { boot: 'packages/cli/src/webShell/boot/boot.ts' };

/** What other programs import, in Node.js or in a browser: each is one file without dependencies. */
export const libraries = { 'dist/client': 'packages/cli/src/daemonClient/client.ts' };
/** What the host app on the phone carries, by the file in `build/host-app`. Each stands alone. */
export const hostApp = {
  'mcp/browser-webview-mcp': 'mcp/browserWebview/src/main.ts',
  'mcp/device-screen-mcp': 'mcp/deviceScreen/src/main.ts',
  'mcp/devloop-bridge': 'mcp/devloopBridge/src/main.ts',
  'mcp/homework-mcp-server': 'mcp/homework/src/main.ts',
  'skills/pptx/scripts/slideConverter': 'skills/pptx/src/slideConverter.ts',
};

/** Parts of ours that take the place of a library's, by the name that its users import. */
export const replacedLibraries = {
  'is-in-ci': './packages/cli/src/patches/isInCi.ts',
  'react-devtools-core': './packages/cli/src/patches/reactDevtools.ts',
};
