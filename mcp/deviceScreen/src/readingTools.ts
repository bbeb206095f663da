import { isRecord } from '@tarn-code/mcp-shared/isRecord';
import { defineTool, Picture, type Tool, ToolFailure } from '@tarn-code/mcp-shared/tools';
import { callApp } from './appRoutes.ts';

export const TOOLS: readonly Tool[] = [
  defineTool({
    name: 'read_screen',
    description:
      '读取手机当前屏幕：前台应用，以及每个可见元素的 id、文字、类型和位置。操作之前先调用它；元素的 id 可用于 tap 和 input_text。',
    isReadOnly: true,
    run: () => callApp('read_screen'),
  }),
  defineTool({
    name: 'screenshot',
    description:
      '截取手机当前屏幕，返回图片。需要看颜色、图片或布局时使用；只读文字时用 read_screen。',
    isReadOnly: true,
    run: async () => toPicture(await callApp('screenshot')),
  }),
  defineTool({
    name: 'list_apps',
    description: '列出手机上可以打开的应用及其包名。包名可用于 open_app。',
    isReadOnly: true,
    run: () => callApp('list_apps'),
  }),
];

function toPicture(answer: object | string): Picture {
  const { image, mimeType = 'image/png' } = isRecord(answer) ? answer : {};
  if (typeof image !== 'string') throw new ToolFailure('App侧API没有返回图片。');
  return new Picture(image, String(mimeType));
}
