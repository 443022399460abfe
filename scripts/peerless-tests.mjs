// Runs the quick tests that use outside programs, without any of these: they must be skipped, and the others pass.
import { globSync, readFileSync } from 'node:fs';
import { root, step, tool } from './steps.mjs';

process.chdir(root);
const usesPeers = (file) => /needPeer|harness\/(?:sound-card|csharp|programs|desktop)/.test(readFileSync(file, 'utf8'));
const files = globSync('{packages,src}/**/*.test.ts', { exclude: ['**/node_modules'] }).filter(usesPeers);
process.env.KQ_WITHOUT_PEERS = '1';
const { code } = await step(tool('vitest'), ['run', ...files], { show: true });
process.exit(code);
