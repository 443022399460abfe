// Makes the pack of Dudor's runtime that packaged builds download, and the table that names its digest.
import { execFileSync } from 'node:child_process';
import { hash } from 'node:crypto';
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { findPackageJSON } from 'node:module';
import { tmpdir } from 'node:os';
import { dirname, join, relative, resolve } from 'node:path';
import { root } from './steps.mjs';

const AGENT = '@earendil-works/pi-coding-agent';
/** The agent's bundle holds the rest. These load extensions and read pictures; none has native code. */
const BESIDE = ['jiti', '@silvia-odwyer/photon-node'];
const PLATFORMS = ['darwin-arm64', 'darwin-x64', 'win32-x64', 'linux-x64', 'linux-arm64'];

const own = join(root, 'native', 'pi');
const [out = join(root, 'dist'), table = join(own, 'piRuntime.json')] = process.argv.slice(2);
const work = mkdtempSync(join(tmpdir(), 'pi-pack-'));
try {
  const agent = findPackageJSON(AGENT, join(own, 'bridge.ts'));
  for (const name of [AGENT, ...BESIDE]) {
    const from = dirname(name === AGENT ? agent : findPackageJSON(name, agent));
    const filter = (path) => !relative(from, path).includes('node_modules') && !path.endsWith('.map');
    cpSync(from, join(work, 'pi', 'node_modules', name), { recursive: true, filter });
  }
  for (const name of ['package.json', 'bridge.ts']) cpSync(join(own, name), join(work, 'pi', name));
  execFileSync('tar', ['-czf', 'pi.tar.gz', 'pi'], { cwd: work });

  const bytes = readFileSync(join(work, 'pi.tar.gz'));
  const sha256 = hash('sha256', bytes);
  const pack = { file: `pi-${sha256.slice(0, 16)}.tar.gz`, size: bytes.length, sha256 };
  mkdirSync(out, { recursive: true });
  writeFileSync(join(out, pack.file), bytes);
  writeFileSync(table, JSON.stringify(Object.fromEntries(PLATFORMS.map((platform) => [platform, pack])), null, 2));
  console.log(`Put ${resolve(out, pack.file)} on the download site, and ship ${table} with the application.`);
} finally {
  rmSync(work, { recursive: true, force: true });
}
