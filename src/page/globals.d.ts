import type { OrvanteelDesktop, OrvanteelHost } from '../protocol/desktopApi.ts';

declare global {
  const orvanteelDesktop: OrvanteelDesktop;
  const orvanteelHost: OrvanteelHost;
}

declare module 'react' {
  interface CSSProperties {
    /** Variables for the stylesheet. */
    [variable: `--${string}`]: string | number | undefined;
  }
}
