/*
 * Implements the MCP, plugin and library services with nothing behind them. Queries resolve to
 * empty lists, false or fixed words, and cleaning up does nothing, while attempts to sign in,
 * create or change something fail with an error.
 */
import type { LibraryServices, McpServices, PluginServices } from './neighbours.ts';

// Truthful answers for parts of the application that a build lacks: there is none of it.

export const noMcp: McpServices = {
  createManager: () => ({
    getStatus: async () => [],
    signInForSession: async () => {
      throw new Error('Select an enabled HTTPS MCP server without static headers.');
    },
    dispose: async () => {},
  }),
  forgetSession: async () => {},
};

export const noPlugins: PluginServices = {
  createConnectionManager: refusePlugin,
  openPluginAttempt: refusePlugin,
  closePluginAttempt() {},
  cancelPluginAttempts: async () => {},
  disconnectPlugin: async () => 'disabled',
  pluginChildPhase: async () => 'none',
  pluginServers: async () => [],
  pluginBearerBlocksOAuth: async () => false,
  pluginRegistrationPhase: async () => 'none',
  pluginGoogleAppPhase: async () => 'none',
  pluginSkills: async () => [],
};

export const noLibrary: LibraryServices = {
  listScopedItems: async () => [],
  createScopedItem: refuseItem,
  updateScopedItem: refuseItem,
  deleteScopedItem: refuseItem,
  listScopedCommands: async () => [],
  discoverExternalSkills: async () => [],
  importExternalSkill: refuseItem,
};

/**
 * Throws during the call itself, so a catch on a returned promise would come too late.
 */
function refusePlugin(): never {
  throw new Error('This plugin is not installed.');
}

/**
 * Being async, it delivers the error as a rejection, and Promise<never> fits whatever result type
 * an entry promises.
 */
async function refuseItem(): Promise<never> {
  throw new Error('This version of Orvanteel keeps no rules, skills or commands.');
}
