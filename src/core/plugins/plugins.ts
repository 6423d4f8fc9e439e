import { cancelPluginAttempts, closePluginAttempt, openPluginAttempt } from './connectionAttempts.ts';
import { pluginCard } from './pluginCard.ts';
import type { PluginServices } from './pluginServices.ts';
import { pluginAgentSkills, pluginSkills } from './pluginSkills.ts';
import { disconnectPlugin, PluginConnectionManager, pluginServers } from './serverConnections.ts';
import {
  pluginBearerBlocksOAuth,
  pluginChildPhase,
  pluginGoogleAppPhase,
  pluginNeedsItsPage,
  pluginRegistrationPhase,
} from './serverPhases.ts';

/** The installed plugins, for chats and settings. */
export const plugins: PluginServices = {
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
