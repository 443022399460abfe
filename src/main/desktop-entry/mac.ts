import { rm } from 'node:fs/promises';
import { join } from 'node:path';

const inShell = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`;
const inScript = (text: string) => `"${text.replace(/["\\]/g, '\\$&')}"`;

/** The system tells a program of its files only by such a script. */
export function openerScript(command: string[]): string {
  const start = inScript(command.map(inShell).join(' '));
  const apart = inScript(' > /dev/null 2>&1 &');
  return `on run
  do shell script ${start} & ${apart}
end run
on open chosen
  set paths to ""
  repeat with one in chosen
    set paths to paths & " " & quoted form of POSIX path of one
  end repeat
  do shell script ${start} & paths & ${apart}
end open
`;
}

const REGISTER =
  '/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister';

const IDENTIFIER = 'lumivane.opener';

type Run = (program: string, args: string[]) => Promise<{ stdout: string }>;

/** Once it lay where people put programs. What is there under its name may be Lumivane itself, or anything. */
export async function removeOldOpener(app: string, run: Run): Promise<void> {
  const info = join(app, 'Contents', 'Info.plist');
  const asked = run('plutil', ['-extract', 'CFBundleIdentifier', 'raw', '-o', '-', info]);
  const identifier = await asked.then(({ stdout }) => stdout.trim()).catch(() => '');
  if (identifier !== IDENTIFIER) return;
  await run(REGISTER, ['-u', app]).catch(() => {});
  await rm(app, { recursive: true, force: true });
}

/** The commands that make a small application, which the system offers for files with these endings. */
export function openerSteps(
  app: string,
  command: string[],
  endings: readonly string[],
  icon: string,
): [string, string[]][] {
  const info = join(app, 'Contents', 'Info.plist');
  const types = [
    {
      CFBundleTypeName: 'Document',
      CFBundleTypeRole: 'Viewer',
      LSHandlerRank: 'Alternate',
      CFBundleTypeExtensions: endings,
    },
  ];
  const set = (key: string, kind: string, value: string): [string, string[]] => [
    'plutil',
    ['-replace', key, kind, value, info],
  ];
  return [
    ['osacompile', ['-o', app, '-e', openerScript(command)]],
    set('CFBundleIdentifier', '-string', IDENTIFIER),
    set('CFBundleDocumentTypes', '-json', JSON.stringify(types)),
    ['cp', [icon, join(app, 'Contents', 'Resources', 'lumivane.icns')]],
    set('CFBundleIconFile', '-string', 'lumivane'),
    // It only hands on what it is given.
    set('LSUIElement', '-bool', 'true'),
    ['codesign', ['--force', '--sign', '-', app]],
    [REGISTER, ['-f', app]],
  ];
}
