import { discoverExternalSkills, importExternalSkill } from './externalSkills.ts';
import { loadPromptLibraries } from './promptLibraries.ts';
import {
  createScopedItem,
  deleteScopedItem,
  findScopedCommandBySlug,
  listScopedCommands,
  listScopedItems,
  updateScopedItem,
} from './scopedItems.ts';

/** The rules, skills and commands of the user and of the project, and the skills of other agent tools. */
export const library = {
  listScopedItems,
  createScopedItem,
  updateScopedItem,
  deleteScopedItem,
  listScopedCommands,
  findScopedCommandBySlug,
  loadPromptLibraries,
  discoverExternalSkills,
  importExternalSkill,
};

export type Library = typeof library;
