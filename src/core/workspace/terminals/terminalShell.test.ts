import { expect, test, vi } from 'vitest';
import { buildEnv, defaultTitle, pickWindowsShell, shellArgs } from './terminalShell.ts';

const WINDOWS_POWERSHELL = 'C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe';

test.each([
  [
    'D:\\tools\\pwsh.exe',
    { PATH: 'relative;"D:\\tools";E:\\more' },
    ['relative\\pwsh.exe', 'D:\\tools\\pwsh.exe'],
  ],
  [
    'P:\\PowerShell\\7\\pwsh.exe',
    { ProgramW6432: 'P:\\' },
    ['P:\\PowerShell\\7\\pwsh.exe', WINDOWS_POWERSHELL],
  ],
  [WINDOWS_POWERSHELL, { COMSPEC: 'C:\\cmd.exe' }, [WINDOWS_POWERSHELL]],
  ['C:\\cmd.exe', { COMSPEC: 'C:\\cmd.exe' }, []],
  ['cmd.exe', {}, []],
])('takes %s on Windows', (shell, env, existing: string[]) => {
  expect(pickWindowsShell(env, path => existing.includes(path))).toBe(shell);
});

test.each([
  ['/opt/bin/fish', '/home/ada/boats', 'linux', ['-l'], 'fish'],
  ['/bin/tcsh', '/home/ada/boats', 'darwin', [], 'tcsh'],
  ['C:\\PWSH.EXE', 'D:\\boats', 'win32', ['-NoLogo'], 'boats'],
  ['cmd.exe', 'D:\\', 'win32', [], 'D:\\'],
] as const)('starts %s in %s on %s with %j as "%s"', (shell, cwd, platform, args, title) => {
  expect([shellArgs(shell, { platform }), defaultTitle(shell, cwd, platform)]).toEqual([args, title]);
});

test("gives the shell the application's environment without its own variables", () => {
  const source = {
    HOME: '/home/ada',
    EDITOR: 'vi',
    PREFIX: '/x',
    NODE_OPTIONS: '--x',
    npm_config_prefix: '/x',
    TERM: 'dumb',
    ColorFgBg: '7;0',
  };
  const env = {
    HOME: '/home/ada',
    EDITOR: 'vi',
    TERM: 'xterm-256color',
    COLORTERM: 'truecolor',
    LANG: 'en_US.UTF-8',
  };
  expect(buildEnv('light', { source, platform: 'linux' })).toEqual({ ...env, ColorFgBg: '7;0' });
  expect(buildEnv('light', { source, platform: 'win32' })).toEqual({ ...env, COLORFGBG: '0;15' });
  expect(buildEnv(undefined, { source, platform: 'win32' })).toEqual({ ...env, ColorFgBg: '7;0' });
  vi.stubEnv('ORVANTEEL_AUTH_TOKEN', 'secret');
  expect(Object.values(buildEnv())).not.toContain('secret');
});
