type ToolkitModule = typeof import('./toolkit.ts');

/** There as soon as `loadToolkit` is done, which is before anything is drawn. */
export let toolkit: ToolkitModule['toolkit'];

export async function loadToolkit(): Promise<void> {
  const module = await import('./toolkit.ts');
  toolkit = module.toolkit;
}
