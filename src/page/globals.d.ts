import type { OrvanteelDesktop, OrvanteelHost } from '../protocol/desktopApi.ts';

declare global {
  const orvanteelDesktop: OrvanteelDesktop;
  const orvanteelHost: OrvanteelHost;
}
