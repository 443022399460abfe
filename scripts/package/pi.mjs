import { cpSync } from 'node:fs';
import { findPackageJSON } from 'node:module';
import { dirname, join, relative } from 'node:path';
import { root } from '../steps.mjs';

const AGENT = '@earendil-works/pi-coding-agent';
/** The agent's bundle holds the rest. These load extensions and read pictures; none has native code. */
const BESIDE = ['jiti', '@silvia-odwyer/photon-node'];

const own = join(root, 'native', 'pi');

/** Copies what Dudor runs to a folder of its own, which is the same for every system. */
export function copyPi(folder) {
  const agent = findPackageJSON(AGENT, join(own, 'bridge.ts'));
  for (const name of [AGENT, ...BESIDE]) {
    const from = dirname(name === AGENT ? agent : findPackageJSON(name, agent));
    const filter = (path) => !relative(from, path).includes('node_modules') && !path.endsWith('.map');
    cpSync(from, join(folder, 'node_modules', name), { recursive: true, filter });
  }
  for (const name of ['package.json', 'bridge.ts']) cpSync(join(own, name), join(folder, name));
}
