// Builds what is out of date, then runs the application from source in this process.
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { program, programArguments } from './application.mjs';
import { buildOutputs } from './outputs.mjs';
import { root } from './steps.mjs';

// The desktop's launcher comes here without npm, which has set this otherwise.
enableCompileCache(join(root, 'node_modules', '.cache', 'node'));
await buildOutputs();
console.log('Starting Lumivane…');
process.argv = [process.execPath, program, ...programArguments()];
await import(pathToFileURL(program).href);
