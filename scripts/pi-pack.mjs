// Makes the pack of Dudor's runtime that packaged builds download, and the table that names its digest.
import { execFileSync } from 'node:child_process';
import { hash } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { copyPi } from './package/pi.mjs';
import { root } from './steps.mjs';

/**
 * Each of these keys gets the same pack, so the table repeats one file name, size and digest for
 * all five.
 */
const PLATFORMS = ['darwin-arm64', 'darwin-x64', 'win32-x64', 'linux-x64', 'linux-arm64'];

const [out = join(root, 'dist'), table = join(root, 'native', 'pi', 'piRuntime.json')] = process.argv.slice(2);
const work = mkdtempSync(join(tmpdir(), 'pi-pack-'));
try {
  copyPi(join(work, 'pi'));
  // Run inside the work folder, so that entries begin with pi/ and not with a temporary path.
  execFileSync('tar', ['-czf', 'pi.tar.gz', 'pi'], { cwd: work });

  const bytes = readFileSync(join(work, 'pi.tar.gz'));
  const sha256 = hash('sha256', bytes);
  // The name holds the first 16 hex digits of the digest, so other content gets another name. The
  // table keeps all 64.
  const pack = { file: `pi-${sha256.slice(0, 16)}.tar.gz`, size: bytes.length, sha256 };
  mkdirSync(out, { recursive: true });
  writeFileSync(join(out, pack.file), bytes);
  writeFileSync(table, JSON.stringify(Object.fromEntries(PLATFORMS.map((platform) => [platform, pack])), null, 2));
  console.log(`Put ${resolve(out, pack.file)} on the download site, and ship ${table} with the application.`);
} finally {
  // Runs after a failed copy or tar as well.
  rmSync(work, { recursive: true, force: true });
}
