import type { OrvanteelDesktop } from '../protocol/desktopApi.ts';

declare global {
  const orvanteelDesktop: OrvanteelDesktop;
}
