/*
 * Tells the type checker of globals that the page uses without an import, and widens React's style
 * type. The import makes this a module, without which `declare global` is an error.
 */
import type {
  OrvanteelDesktop,
  OrvanteelHost,
  OrvanteelTexts,
  OrvanteelWindow,
} from '../protocol/bridge/desktopApi.ts';

declare global {
  const orvanteelDesktop: OrvanteelDesktop;
  const orvanteelWindow: OrvanteelWindow;
  const orvanteelTexts: OrvanteelTexts;
  const orvanteelHost: OrvanteelHost;

  /** As far as the page uses it. */
  const trustedTypes: {
    createPolicy(name: string, rules: Partial<TrustedTypePolicy>): TrustedTypePolicy;
  };
  interface TrustedTypePolicy {
    createHTML(html: string): string;
    createScriptURL(url: string): string;
  }
}

/**
 * Merges into React's own interface, so that `{ '--size': 4 }` passes as a style.
 */
declare module 'react' {
  interface CSSProperties {
    /** Variables for the stylesheet. */
    [variable: `--${string}`]: string | number | undefined;
  }
}
