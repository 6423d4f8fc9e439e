export type PluginChange = 'install' | 'remove' | 'enable' | 'disable';
export type PluginConnectionAction = 'check' | 'signIn' | 'signOut' | 'cancel' | 'connect';

/** What the plugins page shows. */
export interface PluginListSnapshot {
  rows: PluginListingRow[];
  /** Of the default catalogue; "ready" where there is none. */
  status: 'ready' | 'loading' | 'unavailable';
  /** The community marketplaces that the user has added. */
  marketplaces: { repo: string; name: string; title?: string }[];
}

export interface PluginListingRow {
  id: string;
  name: string;
  description: string;
  longDescription?: string;
  publisher: string;
  version: string;
  channel: string;
  category?: string;
  license?: string;
  /** A data URL. */
  iconUrl?: string;
  links?: { website?: string; docs?: string; privacy?: string; terms?: string };
  /** Where the package comes from. */
  source: string;
  revision: string;
  installed: boolean;
  /** False for a plugin that is not installed. */
  enabled: boolean;
  /** Stands for all that the user was shown of a plugin; an install is refused when that has changed. */
  fingerprint?: string;
  skills: string[];
  skillDetails: { name: string; description: string }[];
  /** Addresses by server key. Servers that run on this machine are in `childEnv` alone. */
  servers: Record<string, string>;
  connect: Record<string, PluginServerConnection>;
  bearer?: Record<string, PluginInputText>;
  childEnv?: Record<string, PluginInputText>;
  unavailable?: Record<string, { help: string }>;
  /** What the user fills in to connect a server. */
  credentials?: Record<string, PluginConnectForm>;
  /** Only for plugins that don't come from the default catalogue. */
  community?: CommunityPluginListing;
  [field: string]: unknown;
}

/** How a server is connected; "client" wants the details of an app of the user's own. */
export type PluginServerConnection = 'browser' | 'google' | 'token' | 'client' | 'unavailable' | 'local';

export interface PluginInputText {
  title: string;
  help: string;
}

export interface PluginConnectForm {
  inputs: PluginConnectField[];
  /** To be registered with the user's own app. */
  redirect?: string;
  google?: { product: string; ownOnly: boolean };
}

export interface PluginConnectField extends PluginInputText {
  id: string;
  sensitive: boolean;
  required: boolean;
  /** "register" is for what makes the user's own app known, "connect" for what connects with it. */
  stage: 'connect' | 'register';
}

interface CommunityPluginListing {
  /** "owner/repository". */
  marketplace: string;
  /** Its name there. */
  plugin: string;
  /** Nobody has looked into the package yet. */
  unread?: true;
  unlisted?: true;
  /** Why it can't be installed. */
  unsupported?: string;
  /** What of it will not work here. */
  leftOut?: string[];
}

/** What a look into a community plugin's package has shown. */
export type PluginInspection = { plugin: PluginListingRow } | { blocked: string };
