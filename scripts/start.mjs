// Runs the application from source in this process, and builds what is out of date while its browser starts.
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { program, programArguments } from './application.mjs';
import { writeLists } from './lists.mjs';
import { root } from './steps.mjs';

// The desktop's launcher comes here without npm, which has done both otherwise.
if (!process.env.NODE_COMPILE_CACHE) {
  enableCompileCache(join(root, 'node_modules', '.cache', 'node'));
  writeLists();
}
console.log('Starting Lumivane…');
const { prepareWith } = await import('../src/main/startup/preparation.ts');
prepareWith(async () => (await import('./outputs.mjs')).buildOutputs());
process.argv = [process.execPath, program, ...programArguments()];
await import(pathToFileURL(program).href);
