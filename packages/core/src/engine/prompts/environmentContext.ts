/*
 * Builds the text that tells the model the date, the operating system and the folders it works in.
 * The reminder for the start of a conversation wraps the environment parts, which in turn contain
 * the directory text with a listing of each folder. Nothing is kept between calls: each one reads
 * the workspace, the filter options and the clock again. These facts vary, which is why they stand
 * here and not in the core prompt.
 */
import { platform } from 'node:os';
import type { SessionValues } from '../../config/values.ts';
import type { FileDiscoveryService } from '../../files/fileDiscoveryService.ts';
import { getFolderStructure } from '../../files/folderStructure.ts';
import type { WorkspaceContext } from '../../files/workspaceContext.ts';
import { getCurrentContextWindow } from '../../models/currentContextWindow.ts';
import type { Part } from '../content/contentTypes.ts';
import { wrapSystemReminder } from '../content/systemReminderTags.ts';
import type { ContentGeneratorConfig } from '../contentGenerator/contentGeneratorConfig.ts';

/**
 * Nothing here calls `getModel` or `getContentGeneratorConfig` directly; the whole host is handed
 * to `getCurrentContextWindow`.
 */
export interface EnvironmentHost extends Pick<SessionValues, 'getFileFilteringOptions'> {
  getWorkspaceContext(): WorkspaceContext;
  getFileService(): FileDiscoveryService;
  getModel(): string;
  getContentGeneratorConfig(): ContentGeneratorConfig | undefined;
}

/** What the model knows of its surroundings when a conversation starts. */
export async function buildStartupContextReminder(config: EnvironmentHost): Promise<string> {
  const parts = await getEnvironmentContext(config);
  return wrapSystemReminder(parts.map(part => part.text).join('\n'));
}

export async function getEnvironmentContext(config: EnvironmentHost): Promise<Part[]> {
  // The lines speak as the user would. The listing is awaited inside the list, so if it fails, the
  // whole context fails with it.
  const text = [
    'This is the Tarn Code. We are setting up the context for our chat.',
    `Today's date is ${formatDateForContext()}.`,
    `My operating system is: ${platform()}`,
    await getDirectoryContextString(config),
  ].join('\n');
  return [{ text: text.trim() }];
}

export async function getDirectoryContextString(config: EnvironmentHost): Promise<string> {
  const directories = config.getWorkspaceContext().getDirectories();
  const fileService = config.getFileService();
  const fileFilteringOptions = config.getFileFilteringOptions();
  // It goes out with every request.
  const isSmall = getCurrentContextWindow(config) < SMALL_WINDOW;
  // The limit holds for each directory by itself: three directories may list up to 360 items
  // together, or 150 in a small window.
  const maxItems = isSmall ? MAX_ITEMS_IN_SMALL_WINDOW : MAX_ITEMS;
  // The folders are read side by side, but the results keep the order of the directories and so
  // match the introduction.
  const listings = await Promise.all(
    directories.map(directory =>
      getFolderStructure(directory, { fileService, fileFilteringOptions, maxItems }),
    ),
  );
  // Only a single directory gets the short form. An empty workspace takes the plural sentence with
  // no lines below it.
  const intro =
    directories.length === 1
      ? `I'm currently working in the directory: ${directories[0]}`
      : [
          "I'm currently working in the following directories:",
          ...directories.map(directory => `  - ${directory}`),
        ].join('\n');
  return `${intro}\nHere is the folder structure of the current working directories:\n\n${listings.join('\n')}`;
}

/** Begins the notice that the session goes on in another folder. */
export const FOLDER_CHANGE_MARK = "The session's working directory has changed";

/**
 * A window of exactly 64,000 is no longer small and gets the larger limit.
 */
const SMALL_WINDOW = 64_000;
const MAX_ITEMS = 120;
const MAX_ITEMS_IN_SMALL_WINDOW = 50;

/** In English whatever the user's language: the rest of the context is too. */
export function formatDateForContext(date = new Date()): string {
  // Uses the local time zone. Weekday and month are numbered from 0, so they index the lists
  // directly: day 1 and month 0 give `Monday, January`.
  const day = `${WEEKDAYS[date.getDay()]}, ${MONTHS[date.getMonth()]} ${date.getDate()}`;
  return `${day}, ${date.getFullYear()}`;
}

// The platform has them too, but takes as long to find them as to read a dozen files.
const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];
/**
 * The order is what counts, because the position is the month's number.
 */
const MONTHS = [
  'January',
  'February',
  'March',
  'April',
  'May',
  'June',
  'July',
  'August',
  'September',
  'October',
  'November',
  'December',
];
