import { onTestFinished, test } from 'vitest';
import { launchApp } from '../driver.ts';
import { openProject, sendMessage } from '../openProject.ts';
import { startStandInService } from '../service/standInService.ts';
test('look', async () => {
  const service = await startStandInService();
  const app = await launchApp({ backendUrl: service.url });
  onTestFinished(async () => { await app.close(); await service.close(); });
  await openProject(app, 'website', { 'index.ts': 'export const a = 1;\n', 'README.md': '# Website\n\nHello.\n', 'package.json': '{}' });
  await app.screenshot('/tmp/lead/1.png');
  await sendMessage(app, 'What is in this project? Please have a look around.');
  await app.waitFor('button', 'Stop response');
  await app.screenshot('/tmp/lead/2.png');
  await app.waitFor('button', 'Send message', { timeout: 120_000 });
  await new Promise(r => setTimeout(r, 1500));
  await app.screenshot('/tmp/lead/3.png');
}, 200_000);
