// Copies a native music engine into the application: npm run stage-engine [win]
// TESSIK_ENGINE_DIR names the engine's repository. Without one the application uses the engine of its own.
import { join } from 'node:path';
import { stageEngine } from './native-engine.ts';
import { root } from './steps.mjs';

const { TESSIK_ENGINE_DIR: repository } = process.env;
const from = repository && join(repository, 'target', 'node');
const system = (process.argv[2] ?? process.platform).startsWith('win') ? 'win' : 'mac';
try {
  console.log(stageEngine({ from, to: join(root, 'native', 'tessik'), system }));
} catch (error) {
  console.error(error.message);
  process.exit(1);
}
