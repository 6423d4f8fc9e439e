import { GALLERY, launchApp, type LaunchOptions, type RunningApp } from '../driver.ts';
import { startStandInService, type StandInService } from '../service/standInService.ts';

/** Measures in an application that is closed afterwards, whatever happens. */
export async function withApp<Figure>(
  measure: (app: RunningApp) => Promise<Figure>,
  options: LaunchOptions = {},
): Promise<Figure> {
  const app = await launchApp(options);
  try {
    return await measure(app);
  } finally {
    await app.close();
  }
}

/** The same with a service that answers. */
export async function withService<Figure>(
  measure: (app: RunningApp, service: StandInService) => Promise<Figure>,
  options: LaunchOptions = {},
): Promise<Figure> {
  const service = await startStandInService();
  try {
    return await withApp(app => measure(app, service), { ...options, backendUrl: service.url });
  } finally {
    await service.close();
  }
}

/** The same in the gallery, where it shows this. */
export function inGallery<Figure>(
  address: string,
  measure: (app: RunningApp) => Promise<Figure>,
): Promise<Figure> {
  return withApp(
    async app => {
      await app.evaluate(address => void (location.hash = address), address);
      return measure(app);
    },
    { program: GALLERY },
  );
}

/** Turns the wheel at this place, down and up again. */
export async function scrollThereAndBack({ session }: RunningApp, x: number, y: number, deltaY: number) {
  for (const distance of [...Array(60).fill(deltaY), ...Array(60).fill(-deltaY)]) {
    const wheel = { type: 'mouseWheel', x, y, deltaX: 0, deltaY: distance };
    await session.send('Input.dispatchMouseEvent', wheel);
  }
}
