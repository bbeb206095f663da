/** Every dialog that a slash command can open. Each one has its screen in the dialog host. */
export type DialogName = 'help' | 'auth';
