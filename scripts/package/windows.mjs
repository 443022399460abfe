// The installer for Windows, made by NSIS on any system.
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { root, step } from '../steps.mjs';

const HEAD = 6;
const ENTRY = 16;

/** The application's icon in the sizes that Windows shows, as one file of its own kind. */
async function icon() {
  const drawing = readFileSync(join(root, 'src', 'renderer', 'icon.svg'));
  const sizes = [16, 24, 32, 48, 64, 256];
  const pictures = await Promise.all(
    sizes.map((size) =>
      sharp(drawing, { density: (72 * size) / 64 })
        .resize(size, size)
        .png()
        .toBuffer(),
    ),
  );
  const head = Buffer.alloc(HEAD + ENTRY * sizes.length);
  head.writeUInt16LE(1, 2);
  head.writeUInt16LE(sizes.length, 4);
  let start = head.length;
  for (const [index, { length }] of pictures.entries()) {
    const at = HEAD + ENTRY * index;
    // A byte can't hold 256, which 0 stands for.
    head.writeUInt8(sizes[index] % 256, at);
    head.writeUInt8(sizes[index] % 256, at + 1);
    head.writeUInt16LE(1, at + 4);
    head.writeUInt16LE(32, at + 6);
    head.writeUInt32LE(length, at + 8);
    head.writeUInt32LE(start, at + 12);
    start += length;
  }
  return Buffer.concat([head, ...pictures]);
}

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
    const [ICON, LAUNCHER] = ['icon.ico', 'Lumivane.exe'].map((name) => join(work, name));
    writeFileSync(ICON, await icon());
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
