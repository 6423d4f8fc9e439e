import type { BackendBootstrap } from '../../protocol/settings/backend.ts';
import type { DesktopSession } from '../../protocol/conversation/conversation.ts';
import { readPlanType, readTokenClaims } from '../accounts/codexTokens.ts';
import type { GatewayAuth } from '../service/chatRequest.ts';
import {
  getGatewayIdForModelValue,
  getPreferredGatewayIdForModelValue,
} from '../../protocol/settings/modelValues.ts';
import type { GatewayAccounts } from './chatHost.ts';

/** ChatGPT plans of organisations; what is said on any other may be used to train models. */
const workspacePlans = [
  'team',
  'self_serve_business_prolite',
  'self_serve_business_usage_based',
  'business',
  'ent26',
  'enterprise_cbp_automation',
  'enterprise_cbp_usage_based',
  'enterprise',
  'hc',
  'edu',
  'education',
  'edu_plus',
  'edu_pro',
  'sci',
  'sci_plus',
];

const CONNECT_CODEX =
  'OpenAI Codex sign-in is required for the selected gateway model. Connect Codex in Settings first.';

interface ResolvedGateway {
  gatewayAuth?: GatewayAuth;
  /** The conversation's Codex account from now on; to be saved with what is asked for. */
  codexConnection?: string;
}

/** Signs a request in to the gateway of its model; the user is never asked. */
export async function resolveGatewayAuth(
  accounts: GatewayAccounts,
  model: string,
  bootstrap: BackendBootstrap | null,
  session: Pick<DesktopSession, 'codexConnection'>,
): Promise<ResolvedGateway> {
  let { codexConnection } = session;
  const gatewayId = getPreferredGatewayIdForModelValue(model, bootstrap?.models);
  if (!gatewayId) return { codexConnection };
  if (gatewayId === 'codex') {
    codexConnection ||= (await accounts.accounts()).at(0)?.id;
    if (codexConnection) {
      const gatewayAuth = await accounts.authFor(codexConnection);
      if (gatewayAuth) return { gatewayAuth, codexConnection };
      // With none left there is nothing to choose. It is as if the conversation had never had one.
      if ((await accounts.accounts()).length > 0)
        throw new Error('The selected Codex account is disconnected. Choose an account in Overview.');
    }
  }
  const gatewayAuth = await accounts.getGatewayAuth(gatewayId);
  if (!gatewayAuth && getGatewayIdForModelValue(model)) {
    throw new Error(CONNECT_CODEX);
  }
  return { gatewayAuth, codexConnection };
}

export function personalChatGptPlan(auth: GatewayAuth | undefined): boolean {
  if (auth?.gatewayId !== 'codex') return false;
  const plan = readPlanType(readTokenClaims(auth.accessToken));
  return typeof plan !== 'string' || !workspacePlans.includes(plan.trim().toLowerCase());
}

/** Fails when the conversation holds what was read through the Google app and the model's plan is a personal one. */
export function keepGoogleContentOut(
  session: Pick<DesktopSession, 'orvanteelGoogle'>,
  auth: GatewayAuth | undefined,
): void {
  if (!session.orvanteelGoogle || !personalChatGptPlan(auth)) return;
  throw new Error(
    "This chat has content from a connected app, so it can't continue with this model. Switch back to your previous model or start a new chat.",
  );
}
