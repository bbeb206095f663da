/*
 * Handles client requests to install, switch on or off, delete and refresh skills. Each request is
 * checked field by field first, then the skill's folder or file is changed on disk, and after that
 * the live sessions are refreshed so that they see the new state. An installed skill is found
 * again by the name its file declares, not by its folder. Nothing is cached here: the folders are
 * read anew for each request.
 */
import { dirname, join } from 'node:path';
import {
  SERVE_CONTROL_EXT_METHODS,
  SETTINGS_EXT_METHODS,
} from '@tarn-code/acp-bridge/protocol/extMethods';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { changeTextFile } from '@tarn-code/core/files/changeTextFile';
import { findSkillSlugFault, SkillInstallError } from '@tarn-code/core/skills/install/installRules';
import { installSkillFolder, removeFolder } from '@tarn-code/core/skills/install/skillFolder';
import { checkSkillName, filesFromSource } from '@tarn-code/core/skills/install/skillSources';
import { SKILL_FILE_NAME, type SkillLevel } from '@tarn-code/core/skills/skillConfig';
import { readSkillsFolder } from '@tarn-code/core/skills/skillFolders';
import {
  assertRealProjectSkillPath,
  getProjectSkillsRoot,
} from '@tarn-code/core/skills/skillPaths';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { invalidParams } from '../requestErrors.ts';
import { refreshLiveSkills } from '../upkeep/liveSessionUpkeep.ts';
import type { ExtHandlers, ExtParams } from './extHandler.ts';
import {
  readBoolean,
  readFolder,
  readOptionalString,
  readRequiredString,
} from './requestFields.ts';
import { parseSkill, setSkillFrontmatterEnabled } from './skillMarkdown.ts';

export const SKILL_HANDLERS: ExtHandlers = {
  async [SETTINGS_EXT_METHODS.skillsInstall](agent, params) {
    const request = readSkillInstallRequest(params);
    const { slug, sourceUrl } = request;
    // Must be finished before the refresh, or the sessions would read the folder without the new
    // skill. If it throws, they are left alone.
    const folder = await installFromWeb(slug, sourceUrl, agent.config.getProxy());
    await refreshLiveSkills(agent.sessions);
    return { ...request, installedPath: join(folder, SKILL_FILE_NAME) };
  },
  async [SETTINGS_EXT_METHODS.skillsSetEnabled](agent, params) {
    const fields = readSkillFields(params);
    const slug = readSlug(fields);
    // A missing scope means global here, as it does for install and delete. This is the one of the
    // three that also accepts project.
    const scope = readOptionalString(fields['scope'], 'skill.scope') ?? 'global';
    if (scope !== 'global' && scope !== 'project') {
      throw invalidParams('Only global or project skill management is supported');
    }
    const enabled = readBoolean(fields['enabled'], 'skill.enabled');
    const path = await (scope === 'global'
      ? findSkillFile(getUserFolders(), 'user', slug)
      : findSkillFile([getProjectSkillsRoot(readFolder(params))], 'project', slug));
    // Has to come before the write, so that a path that fails this check is never changed. The
    // workspace folder is read from the outer parameters, not from the `skill` record.
    if (scope === 'project') await assertRealProjectSkillPath(path, readFolder(params));
    // The new text is checked inside the callback, before it is returned. When parseSkill throws,
    // there is no changed text to hand back.
    await changeTextFile(path, text => {
      const changed = setSkillFrontmatterEnabled(text, enabled);
      // What can't be read any more would take the skill away.
      parseSkill(changed, path, scope === 'global' ? 'user' : 'project', slug);
      return changed;
    });
    await refreshLiveSkills(agent.sessions);
    return { slug, enabled, installedPath: path };
  },
  async [SETTINGS_EXT_METHODS.skillsDelete](agent, params) {
    const fields = readSkillFields(params);
    const slug = readSlug(fields);
    if ((readOptionalString(fields['scope'], 'skill.scope') ?? 'global') !== 'global') {
      throw invalidParams('Only global skill management is supported');
    }
    // The folder to remove comes from the file that was found, because it may have another name
    // than the slug. An unknown slug throws in findSkillFile, before anything is removed.
    await removeFolder(dirname(await findSkillFile(getUserFolders(), 'user', slug)));
    await refreshLiveSkills(agent.sessions);
    return { slug, deleted: true };
  },
  [SERVE_CONTROL_EXT_METHODS.workspaceSkillsRefresh]: async agent => ({
    configsFailed: await refreshLiveSkills(agent.sessions, { withExtensions: true }),
  }),
};

async function installFromWeb(
  slug: string,
  url: string,
  proxyUrl: string | undefined,
): Promise<string> {
  // New skills go into the first of the user folders, while findSkillFile searches them all.
  const [root = ''] = getUserFolders();
  try {
    const files = await filesFromSource({ type: 'github', url }, { proxyUrl });
    // The name is compared with the slug before anything is installed. Otherwise a skill could
    // land in a folder under a slug by which later requests would not find it.
    checkSkillName(files, slug, 'user');
    return await installSkillFolder({ root, name: slug }, files);
  } catch (error) {
    // A broken install rule is reported as the client's mistake, with its message. Other errors go
    // on unchanged.
    throw error instanceof SkillInstallError ? invalidParams(error.message) : error;
  }
}

interface SkillInstallRequest {
  slug: string;
  scope: 'global';
  id: string;
  name: string;
  description?: string;
  sourceUrl: string;
}

/**
 * The returned object is also the base of the answer to the client, so it carries the defaults:
 * without `id` and `name` both are the slug. An empty description is left out.
 */
function readSkillInstallRequest(params: ExtParams): SkillInstallRequest {
  const fields = readSkillFields(params);
  const slug = readSlug(fields);
  const read = (name: string) => readOptionalString(fields[name], `skill.${name}`);
  if ((read('scope') ?? 'global') !== 'global') {
    throw invalidParams('Only global skill installation is supported');
  }
  const description = read('description');
  return {
    slug,
    scope: 'global',
    id: read('id') ?? slug,
    name: read('name') ?? slug,
    ...(description && { description }),
    sourceUrl: readRequiredString(fields['sourceUrl'], 'skill.sourceUrl'),
  };
}

/** Clients put them into a record of their own, or straight into the parameters. */
function readSkillFields(params: ExtParams): ExtParams {
  const { skill } = params;
  // An empty `skill` record counts as none, and the fields are then looked for in the parameters
  // themselves.
  return isRecord(skill) && Object.keys(skill).length > 0 ? skill : params;
}

/** It becomes the name of a folder that is made, moved and deleted. */
function readSlug({ slug: given }: ExtParams): string {
  const slug = readRequiredString(given, 'skill.slug');
  const fault = findSkillSlugFault(slug);
  if (fault) throw invalidParams(fault);
  return slug;
}

function getUserFolders(): string[] {
  return new Storage(process.cwd()).getUserSkillsDirs();
}

/** Directly in a folder of its own in one of the roots, whatever that folder is called. */
async function findSkillFile(
  roots: readonly string[],
  level: SkillLevel,
  slug: string,
): Promise<string> {
  // The order of the roots decides: when two of them hold a skill of the same name, the one in the
  // earlier root is taken.
  for (const root of roots) {
    const { skills } = await readSkillsFolder(root, level);
    const skill = skills.find(({ name }) => name === slug);
    if (skill) return skill.filePath;
  }
  throw invalidParams(`${level === 'project' ? 'Project skill' : 'Skill'} not found: ${slug}`);
}
