/*
 * Has a system tool write the icon into a fresh temporary folder, reads it back and removes the
 * folder, whatever happened. Failures along the way become null.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { powershell, quoted, run } from './run.ts';

const patience = 5000;

/** A file's icon as a PNG: on macOS `pixels` wide, on Windows 32. Null on Linux, and on any failure. */
export async function fileIcon(path: string, pixels: number): Promise<Uint8Array | null> {
  if (process.platform !== 'darwin' && process.platform !== 'win32') return null;
  let folder: string | undefined;
  try {
    folder = await mkdtemp(join(tmpdir(), 'icon-'));
    // `qlmanage` picks this name itself, such as `report.pdf.png` for `report.pdf`; the Windows
    // branch is told to use it too.
    const png = join(folder, `${basename(path)}.png`);
    if (process.platform === 'darwin') await run('qlmanage', ['-t', '-s', `${pixels}`, '-o', folder, path], patience);
    else {
      const icon = `[Drawing.Icon]::ExtractAssociatedIcon(${quoted(path)}).ToBitmap()`;
      const save = `${icon}.Save(${quoted(png)}, [Drawing.Imaging.ImageFormat]::Png)`;
      await powershell(`Add-Type -AssemblyName System.Drawing; ${save}`, patience);
    }
    // Without `await`, the folder could be removed before the read ends.
    return await readFile(png);
  } catch {
    return null;
  } finally {
    if (folder) await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}
