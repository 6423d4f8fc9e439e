/*
 * Gathers the functions for skills, cards, connection attempts and server phases into one object
 * that satisfies `PluginServices`. It adds no logic of its own and hands calls straight to the
 * modules that do the work.
 */
import { cancelPluginAttempts, closePluginAttempt, openPluginAttempt } from './servers/connectionAttempts.ts';
import { pluginCard } from './pluginCard.ts';
import type { PluginServices } from './pluginServices.ts';
import { pluginAgentSkills, pluginSkills } from './pluginSkills.ts';
import { disconnectPlugin, PluginConnectionManager, pluginServers } from './servers/serverConnections.ts';
import {
  pluginBearerBlocksOAuth,
  pluginChildPhase,
  pluginGoogleAppPhase,
  pluginNeedsItsPage,
  pluginRegistrationPhase,
} from './servers/serverPhases.ts';

/** The installed plugins, for chats and settings. */
export const plugins: PluginServices = {
  // Makes a new manager at each call, so two calls for the same server don't share one.
  createConnectionManager: (serverName, options) => new PluginConnectionManager(serverName, options),
  openPluginAttempt,
  closePluginAttempt,
  cancelPluginAttempts,
  disconnectPlugin,
  pluginServers,
  pluginChildPhase,
  pluginBearerBlocksOAuth,
  pluginRegistrationPhase,
  pluginGoogleAppPhase,
  pluginNeedsItsPage,
  pluginCard,
  pluginSkills,
  pluginAgentSkills,
};
