import { defineTool, type Tool, ToolFailure } from '@tarn-code/mcp-shared/tools';
import { callApp } from './appRoutes.ts';

export const ACT_TOOLS: readonly Tool[] = [
  defineTool({
    name: 'tap',
    description: '点击屏幕上的一个元素（id 来自 read_screen），或点击坐标 x、y（像素）。',
    properties: {
      id: { type: 'string', description: 'read_screen 给出的元素 id' },
      x: { type: 'number' },
      y: { type: 'number' },
    },
    run: ({ id, x, y }) => {
      // Some models write an empty text for what they leave out.
      if (id) return callApp('tap', { id });
      if (x === undefined || y === undefined) {
        throw new ToolFailure('参数错误：tap 需要 id，或者同时给出 x 和 y。');
      }
      return callApp('tap', { x, y });
    },
  }),
  defineTool({
    name: 'swipe',
    description: '从一点滑动到另一点（像素）。手指向上滑会让内容向下滚动。',
    properties: {
      x1: { type: 'number', description: '起点' },
      y1: { type: 'number', description: '起点' },
      x2: { type: 'number', description: '终点' },
      y2: { type: 'number', description: '终点' },
      duration: { type: 'number', description: '毫秒，默认 300' },
    },
    required: ['x1', 'y1', 'x2', 'y2'],
    run: ({ x1, y1, x2, y2, duration = 300 }) => callApp('swipe', { x1, y1, x2, y2, duration }),
  }),
  defineTool({
    name: 'input_text',
    description: '在输入框中输入文字，替换原有内容。没有 id 时输入到当前获得焦点的输入框。',
    properties: {
      text: { type: 'string' },
      id: { type: 'string', description: 'read_screen 给出的输入框 id' },
    },
    required: ['text'],
    run: ({ text, id }) => callApp('input_text', { text, id: id || undefined }),
  }),
  defineTool({
    name: 'press_key',
    description: '按下系统按键。',
    properties: { key: { type: 'string', enum: ['back', 'home', 'recents', 'enter'] } },
    required: ['key'],
    run: ({ key }) => callApp('press_key', { key }),
  }),
  defineTool({
    name: 'open_app',
    description: '打开一个应用。包名来自 list_apps。',
    properties: { package: { type: 'string', description: '应用的包名' } },
    required: ['package'],
    run: values => callApp('open_app', { package: values.package }),
  }),
];
