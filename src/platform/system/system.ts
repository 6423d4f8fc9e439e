import { lstat } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { SystemShell } from '../platform.ts';
import { runPowerShell, runProgram } from './runProgram.ts';
import { moveToFreedesktopTrash } from './trash.ts';

/** A browser or viewer may stay in the foreground of the program that opens it. */
const OPENED_MS = 4000;

/** Does with files, addresses and the clipboard what the user's desktop does. */
export class DesktopShell implements SystemShell {
  readonly #copyInPage: (text: string) => Promise<boolean>;

  /** `copyInPage` answers false when no page can do it now. */
  constructor(copyInPage: (text: string) => Promise<boolean>) {
    this.#copyInPage = copyInPage;
  }

  async openExternal(url: string) {
    const { protocol, href } = new URL(url);
    if (!['http:', 'https:', 'mailto:'].includes(protocol)) {
      throw new Error(`Only web and mail addresses open outside the application, not ${protocol}`);
    }
    await openWithSystem(href).catch((error: Error) => {
      // A sign-in's address is secret, and whoever reads the error could use it.
      if (!error.message.includes(href)) throw error;
      throw new Error('The system has no program for web addresses.');
    });
  }

  openPath(path: string) {
    return problemWith(path, openWithSystem);
  }

  reveal(path: string) {
    return problemWith(path, revealWithSystem);
  }

  async trash(path: string) {
    const whole = resolve(path);
    await lstat(whole);
    if (process.platform === 'darwin')
      await runProgram('/usr/bin/osascript', ['-l', 'JavaScript', '-e', MAC_TRASH, whole]);
    else if (process.platform === 'win32') await runPowerShell(WINDOWS_TRASH, { ORVANTEEL_PATH: whole });
    else await moveToFreedesktopTrash(whole);
  }

  async copyText(text: string) {
    if (await this.#copyInPage(text)) return;
    if (process.platform === 'darwin')
      return void (await runProgram('/usr/bin/pbcopy', [], { input: text, env: { LC_CTYPE: 'UTF-8' } }));
    if (process.platform === 'win32') {
      return void (await runPowerShell('Set-Clipboard -Value ([Console]::In.ReadToEnd())', {}, text));
    }
    const tools: [string, string[]][] = [
      ...(process.env.WAYLAND_DISPLAY ? [['wl-copy', []] as [string, string[]]] : []),
      ['xclip', ['-selection', 'clipboard']],
      ['xsel', ['--clipboard', '--input']],
    ];
    for (const [tool, args] of tools) {
      // They stay to hand the text out.
      const done = await runProgram(tool, args, { input: text, goodAfterMs: 1000 }).then(
        () => true,
        () => false,
      );
      if (done) return;
    }
    throw new Error('The text could not be copied: no window of the application is in front.');
  }
}

async function openWithSystem(target: string) {
  if (process.platform === 'darwin') await runProgram('/usr/bin/open', [target]);
  else if (process.platform === 'win32') await runPowerShell(WINDOWS_OPEN, { ORVANTEEL_TARGET: target });
  else {
    await runProgram('xdg-open', [target], { goodAfterMs: OPENED_MS }).catch(
      (error: NodeJS.ErrnoException) => {
        if (error.code === 'ENOENT')
          throw new Error('Nothing can be opened outside the application: install xdg-utils.', {
            cause: error,
          });
        // It lists each program that it has tried and not found, and says last what that means.
        throw new Error(error.message.split('\n').at(-1), { cause: error });
      },
    );
  }
}

/** Empty when it has opened. */
async function problemWith(path: string, open: (path: string) => Promise<void>): Promise<string> {
  try {
    const whole = resolve(path);
    await lstat(whole);
    await open(whole);
    return '';
  } catch (error) {
    const { message } = error as Error;
    // What xdg-open and the desktop's own program say of a kind of file that nothing is set up for, in any language.
    if (/no method available|^gio: /.test(message)) return 'The system has no application that opens it.';
    return message || 'The system could not open it.';
  }
}

async function revealWithSystem(path: string) {
  if (process.platform === 'darwin') return void (await runProgram('/usr/bin/open', ['-R', path]));
  if (process.platform === 'win32') {
    // Always reports a failure. No path on Windows can hold a quotation mark.
    await runProgram('explorer.exe', [`/select,"${path}"`], { verbatim: true }).catch(() => {});
    return;
  }
  // Commas and quotation marks would end the address in the callers' notations.
  const url = pathToFileURL(path).href.replaceAll(',', '%2C').replaceAll("'", '%27');
  const fileManager = 'org.freedesktop.FileManager1';
  const place = '/org/freedesktop/FileManager1';
  const callers: [string, string[]][] = [
    [
      'dbus-send',
      [
        '--session',
        '--print-reply',
        `--dest=${fileManager}`,
        '--type=method_call',
        place,
        `${fileManager}.ShowItems`,
        `array:string:${url}`,
        'string:',
      ],
    ],
    [
      'gdbus',
      [
        'call',
        '--session',
        '--dest',
        fileManager,
        '--object-path',
        place,
        '--method',
        `${fileManager}.ShowItems`,
        `['${url}']`,
        '',
      ],
    ],
  ];
  for (const [program, args] of callers) {
    try {
      return void (await runProgram(program, args));
    } catch {
      // Not installed, or no file manager that answers: the next way.
    }
  }
  await openWithSystem(dirname(path));
}

const MAC_TRASH = `function run([path]) {
  ObjC.import('Foundation');
  const error = Ref();
  const url = $.NSURL.fileURLWithPath(path);
  if (!$.NSFileManager.defaultManager.trashItemAtURLResultingItemURLError(url, null, error))
    throw new Error(ObjC.unwrap(error[0].localizedDescription));
}`;

const WINDOWS_OPEN = `$start = New-Object Diagnostics.ProcessStartInfo $env:ORVANTEEL_TARGET
$start.UseShellExecute = $true
[void][Diagnostics.Process]::Start($start)`;

// Flags: keep it restorable (0x40), ask nothing (0x10, 0x400), but warn before something would be gone for good (0x4000).
const WINDOWS_TRASH = `Add-Type -TypeDefinition @'
using System; using System.Runtime.InteropServices;
public static class RecycleBin {
  [StructLayout(LayoutKind.Sequential, CharSet = CharSet.Unicode)]
  struct Operation { public IntPtr window; public uint kind; public string from; public string to; public ushort flags;
    public int aborted; public IntPtr names; public string title; }
  [DllImport("shell32.dll", CharSet = CharSet.Unicode)] static extern int SHFileOperationW(ref Operation operation);
  public static int Take(string path) {
    var operation = new Operation { kind = 3, from = path + "\\0\\0", flags = 0x40 | 0x10 | 0x400 | 0x4000 };
    return SHFileOperationW(ref operation);
  }
}
'@
$code = [RecycleBin]::Take($env:ORVANTEEL_PATH)
if ($code -ne 0) { throw "The recycle bin refused it (code $code)." }
if (Test-Path -LiteralPath $env:ORVANTEEL_PATH) { throw 'It was not moved to the recycle bin.' }`;
