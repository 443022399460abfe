// The installer for Windows, made by NSIS on any system.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { root, step } from '../steps.mjs';

async function compile(script, names) {
  const defined = Object.entries(names).map(([name, value]) => `-D${name}=${value}`);
  const { code, output } = await step('makensis', [
    ...['-V2', '-WX', '-INPUTCHARSET', 'UTF8', ...defined],
    join(root, 'scripts', 'package', script),
  ]);
  if (code !== 0) throw new Error(`makensis, from the package "nsis", couldn’t make ${script}:\n${output}`);
}

/** Packs the laid-out application `app` into the installer that users download; gives its path. */
export async function make(app, { version, system, out }) {
  const work = mkdtempSync(join(tmpdir(), 'lumivane-windows-'));
  try {
    const LAUNCHER = join(work, 'Lumivane.exe');
    const ICON = join(root, 'packages', 'runtime', 'src', 'taskbar', 'icon.ico');
    // Windows wants four numbers.
    const NUMBERS = [...(version.match(/\d+/g) ?? []), 0, 0, 0, 0].slice(0, 4).join('.');
    const about = { VERSION: version, NUMBERS, ICON };
    await compile('launcher.nsi', { ...about, OUT: LAUNCHER });
    const installer = join(out, `Lumivane-${version}-Windows-${system.replace('win-', '')}.exe`);
    await compile('installer.nsi', { ...about, OUT: installer, LAUNCHER, APP: app });
    return installer;
  } finally {
    rmSync(work, { recursive: true });
  }
}
