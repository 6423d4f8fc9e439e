import type { ChatMode, DesktopSessionSummary } from '../conversation/conversation.ts';

export interface ModelDescriptor {
  value: string;
  label: string;
  availableGatewayIds?: string[];
  [key: string]: unknown;
}

/** The service's own description of what it offers; kept as received, so any field may be missing or wrong. */
export interface BackendBootstrap {
  /** A list, if there are any; its entries are as received, too. */
  models?: ModelDescriptor[];
  modelProfiles?: unknown[];
  gateways?: unknown[];
  auth?: { dashboardUrl?: string };
  [key: string]: unknown;
}

export interface BackendUser {
  name?: string;
  email?: string;
  avatarUrl?: string;
  planName?: string;
  [key: string]: unknown;
}

export interface BackendState {
  /** An access token is held; the service has not necessarily been asked about it. */
  auth: { signedIn: boolean; user?: BackendUser };
  backend: { healthy: boolean; bootstrap: BackendBootstrap | null; models: ModelDescriptor[] };
}

/** A fresh state that follows the first answer; its models are all that the service offers. */
export interface BackendStateUpdate extends BackendState {
  backendUrl: string;
}

/** Who is signed in, as the page shows it. */
export interface AuthProfile {
  signedIn: boolean;
  name?: string;
  email?: string;
  avatarUrl?: string;
  planName?: string;
  planStatus?: string;
}

export interface PublicPlan {
  id: string;
  name: string;
  badge: 'current' | 'recommended' | 'available';
  action: 'current' | 'upgrade' | 'contact';
  description?: string;
  /** US dollars. */
  priceUsd?: number;
  includedBalanceUsd?: number;
}

/** A project folder that the user has added. */
export interface RepositoryRecord {
  id: string;
  workspaceRoot: string;
  name: string;
  slug: string;
  createdAt: string;
  updatedAt: string;
  lastOpenedAt: string;
}

export interface RepositoryGroup extends RepositoryRecord {
  sessions: DesktopSessionSummary[];
}

/** What the page asks for first. */
export interface DesktopBootstrap extends BackendState {
  /** When the application was started, in milliseconds. */
  startedAt: number;
  config: { backendUrl: string; defaultModel: string; defaultMode: ChatMode; autoApprove: unknown };
  repositories: RepositoryGroup[];
  activeSessionId?: string;
  /** The application had ended abruptly, and the page may remember what was open before the active conversation. */
  opensActiveSession?: true;
}
