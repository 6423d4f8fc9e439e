/*
 * Gives the page three of the bridge's functions as `orvanteelDesktop`; `expose` itself stays out.
 */
import type { BridgeContext } from '../../../src/protocol/bridge/bridgeContext.ts';

declare const bridgeContext: BridgeContext;
const { invoke, post, subscribe, expose } = bridgeContext;
expose('orvanteelDesktop', { invoke, post, subscribe });
