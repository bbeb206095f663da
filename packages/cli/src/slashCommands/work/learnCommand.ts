/*
 * Turns a video into a prompt that asks the model to explain it and to relate it to the project.
 * Anything but a local file is attached by its address, while a local file passes through the
 * handling of `@` mentions. The arguments, the config and the model's abilities are checked in
 * this order, and each refusal comes before a prompt is built.
 */
import type { Config } from '@tarn-code/core/config/config';
import type { Part } from '@tarn-code/core/engine/content/contentTypes';
import { getCurrentModalities } from '@tarn-code/core/models/currentModalities';
import { defaultModalities } from '@tarn-code/core/models/modelModalities';
import { escapePath } from '@tarn-code/core/utils/paths/paths';
import { t } from '../../i18n/translate.ts';
import { failWith } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { ensureSignedIn } from '../shared/ensureSignedIn.ts';
import { parseLearnVideoInput, type VideoInput } from '../shared/videoInput.ts';

/** Has the model watch a video for what helps with the work here. */
export const learn: CommandAction = async ({ services: { config }, abortSignal }, args) => {
  // Parsed before the config is looked at, so wrong usage is explained even while the session is
  // starting.
  const video = parseLearnVideoInput(args);
  if (!video) {
    return failWith(
      t('Usage: /learn <video file, video address or YouTube link> [what to look for]'),
    );
  }
  if (!config) return failWith(t('The session is still starting.'));
  // What the model takes is known for sure once it can be asked.
  await ensureSignedIn(config);
  if (!getCurrentModalities(config).video) return failWith(describeBlindModel(config));
  const text = buildPrompt(video);
  if (video.kind !== 'local') {
    const { source: fileUri, mimeType } = video;
    return { type: 'submit_prompt', content: [{ text }, { fileData: { fileUri, mimeType } }] };
  }
  const content = await readLocalVideo(config, text, video.source, abortSignal);
  return content
    ? { type: 'submit_prompt', content }
    : failWith(t('The video could not be read: {{path}}', { path: video.source }));
};

function describeBlindModel(config: Config): string {
  // Takes the first available model that accepts videos. A model that states no modalities is
  // judged by the defaults for its id; if none is found, only the problem is told.
  const able = config
    .getAvailableModels()
    .find(({ id, modalities }) => (modalities ?? defaultModalities(id)).video);
  const problem = t('{{model}} takes no videos.', { model: config.getModel() });
  return able ? `${problem} ${t('{{model}} does.', { model: able.id })}` : problem;
}

function buildPrompt({ focus }: VideoInput): string {
  return [
    'Watch the attached video and teach me what it shows. Say in a few sentences what it is about, then list its steps in order with every command, setting and piece of code exactly as shown. Look at this project, too, and say which of it helps here and how. Change nothing yet.',
    ...(focus ? [`Concentrate on this: ${focus}`] : []),
  ].join('\n\n');
}

/** As a file that a prompt mentions. */
async function readLocalVideo(
  config: Config,
  text: string,
  path: string,
  signal: AbortSignal = new AbortController().signal,
): Promise<Part[] | undefined> {
  const { handleAtCommand } = await import('@tarn-code/core/engine/mentions/handleAtCommand');
  // The prompt text comes first and the mention last, so the file follows the instructions.
  const { processedQuery, filesRead, record } = await handleAtCommand({
    config,
    signal,
    query: `${text}\n\n@${escapePath(path)}`,
  });
  // Without a file the model would get the instructions but no video. Leaving before `record()`
  // also keeps the failed attempt from being recorded, and `learn` makes an error of the
  // `undefined`.
  if (filesRead.length === 0) return undefined;
  record();
  return processedQuery;
}
