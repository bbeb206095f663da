import type { OutputStyle } from '../engine/outputStyles/outputStyle.ts';
import type { DeclarativeTool } from '../tools/base/toolBase.ts';
import type { Config } from './config.ts';
import type { ServiceFactory } from './serviceRow.ts';
import { getServiceRows, type ServiceName, type SessionServices } from './sessionServices.ts';
import type { Storage } from './storage/storage.ts';
import type { ConfigValues } from './values.ts';

/** What a host gives for a session. Whatever it leaves out has its initial value. */
export interface ConfigParameters extends Partial<ConfigValues> {
  /** Where the session's files lie, when not in the user's usual place. */
  storage?: Storage;
  /** Other makers of services than the usual ones; `undefined` leaves a service out. */
  factories?: ServiceFactories;
}

/** The makers of a session's services, and of what else a session is given when it starts. */
export type ServiceFactories = {
  [Name in ServiceName]?: ServiceFactory<SessionServices[Name]>;
} & {
  userMemory?: ServiceFactory<string>;
  autoMemoryPrompt?: ServiceFactory<string>;
  outputStyle?: ServiceFactory<OutputStyle>;
  imageGenerationTool?: (config: Config) => Promise<DeclarativeTool>;
  reportSessionStart?: (config: Config) => void | Promise<void>;
};

/** Each module is loaded when the session starts, not before. */
export const DEFAULT_FACTORIES: ServiceFactories = {
  ...Object.fromEntries(getServiceRows().map(([name, { make }]) => [name, make])),
  userMemory: async config => {
    const { loadUserMemory } = await import('../memory/modelTexts.ts');
    return loadUserMemory(config);
  },
  autoMemoryPrompt: async config => {
    if (!config.isManagedMemoryAvailable()) return '';
    const { loadAutoMemoryPrompt } = await import('../memory/store/memoryPrompt.ts');
    return loadAutoMemoryPrompt(config);
  },
  outputStyle: async config => {
    const { loadOutputStyle } = await import('../memory/modelTexts.ts');
    return loadOutputStyle(config);
  },
  imageGenerationTool: async config => {
    const { ImageGenTool } = await import('../tools/images/imageGenTool.ts');
    return new ImageGenTool(config);
  },
  reportSessionStart: async config => {
    const { reportSessionStart } = await import('../telemetry/reportSessionStart.ts');
    await reportSessionStart(config);
  },
};
